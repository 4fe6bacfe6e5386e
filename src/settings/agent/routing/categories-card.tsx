import { type FormEvent, useState } from 'react'
import { useRoutingStore } from '../../../config/models/routing-store'
import type { RoutingCategory } from '../../../contract/routing'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Input } from '../../../ui/input'
import { SettingsCard } from '../../../kit/settings/settings-card'
import { addCategory, builtInCategory, newCategory, wordsOf } from './categories'
import { RoutingCategoryRow } from './category-row'
import { changeRouting } from './routing-edits'

export function CategoriesCard({ categories }: { categories: readonly RoutingCategory[] }) {
  const { t } = useI18n()
  const builtIns = useRoutingStore((state) => state.builtins)
  const [openId, setOpenId] = useState<string | null>(null)
  const [name, setName] = useState('')
  const ids = categories.map(({ id }) => id)
  const removed = builtIns.filter(({ id }) => !ids.includes(id))

  const add = (event: FormEvent) => {
    event.preventDefault()
    const category = newCategory(name.trim(), ids)
    changeRouting(addCategory(category))
    setName('')
    setOpenId(category.id)
  }
  return (
    <SettingsCard title={t('settings.routing.categories.title')} description={t('settings.routing.categories.description')}>
      {categories.map((category) => (
        <RoutingCategoryRow
          key={category.id}
          category={category}
          template={builtIns.find(({ id }) => category.builtin && id === category.id) ?? null}
          expanded={category.id === openId}
          onToggle={() => setOpenId(category.id === openId ? null : category.id)}
        />
      ))}
      <div data-settings-item="routing.add-category" className="flex flex-col gap-2 p-3.5">
        <form className="flex gap-2" onSubmit={add}>
          <Input
            aria-label={t('settings.routing.categories.addLabel')}
            placeholder={t('settings.routing.categories.addPlaceholder')}
            maxLength={60}
            value={name}
            onChange={(event) => setName(event.target.value)}
          />
          <Button type="submit" variant="outline" disabled={!name.trim()}>
            {t('settings.routing.categories.add')}
          </Button>
        </form>
        {removed.length > 0 && (
          <div className="flex flex-wrap gap-2">
            {removed.map((template) => (
              <Button key={template.id} variant="ghost" size="sm" onClick={() => changeRouting(addCategory(builtInCategory(template)))}>
                {t('settings.routing.category.restore', { name: wordsOf(template, template, t).name })}
              </Button>
            ))}
          </div>
        )}
      </div>
    </SettingsCard>
  )
}
