/*
 * Draws two small pieces of the model list: the icon and name at the head of a section, and the
 * star that marks a model as a favourite. The heading depends only on the section it is given,
 * while the star reads and changes the favourites in the UI store.
 */
import type { SelectedModel } from '../../../config/directory-config'
import { useI18n } from '../../../i18n/i18n-provider'
import { useUIStore } from '../../../shell/ui-store'
import { Icon } from '../../../ui/icons/icon'
import { FavoriteStarButton, ModelIcon } from '../picker-parts'
import type { ModelSection } from './model-sections'

export function SectionTitle({ section }: { section: ModelSection }) {
  const { t } = useI18n()
  // The texts of the other kinds are looked up by the kind itself, so a new kind needs a
  // translation under its name.
  const isProvider = section.kind === 'provider'
  return (
    <>
      {isProvider ? (
        <ModelIcon providerId={section.provider.id} />
      ) : (
        <Icon name={section.kind === 'recent' ? 'time' : 'star-fill'} className="size-3.5" />
      )}
      <bdi className="truncate">{isProvider ? section.provider.name || section.provider.id : t(`chat.modelControls.${section.kind}`)}</bdi>
    </>
  )
}

export function ModelStar({
  model: { providerId, modelId },
  ...props
}: {
  model: SelectedModel
  className?: string
  isInOption?: boolean
}) {
  const { t } = useI18n()
  // Asked inside the selector, so the star also follows a change made elsewhere, such as
  // Shift+Enter in the list.
  const favorite = useUIStore((state) => state.isFavoriteModel(providerId, modelId))
  const toggle = useUIStore((state) => state.toggleFavoriteModel)
  const label = t(favorite ? 'chat.modelControls.unfavoriteAria' : 'chat.modelControls.favoriteAria')
  return <FavoriteStarButton {...{ favorite, label }} onToggle={() => toggle(providerId, modelId)} {...props} />
}
