import { useI18n } from '../../i18n/i18n-provider'
import { type ShownWork, workIcons } from '../../sessions/metadata/linked-work'
import { lookOfState } from '../../source-control/items/item-looks'
import { useItemStates } from '../../source-control/items/item-states'
import { Icon } from '../../ui/icons/icon'

/** What a session is about, and how that stands by now. */
export function LinkedWorkLines({ works }: { works: readonly ShownWork[] }) {
  const { t } = useI18n()
  const asked = works.filter(({ item }) => item)
  const states = useItemStates(asked.flatMap(({ item }) => item ?? []))
  return works.map((work) => {
    const state = states[asked.indexOf(work)]
    const look = state && lookOfState(state)
    return (
      <p key={work.url} className="flex items-center gap-1.5 text-muted-foreground">
        <Icon name={look?.icon ?? workIcons[work.kind]} className={`size-3.5 shrink-0 ${look?.color ?? ''}`} />
        <span className="line-clamp-2">
          {work.label} {look && `${t(look.labelKey)} `}· <bdi>{state?.title ?? work.title}</bdi>
        </span>
      </p>
    )
  })
}
