/*
 * Draws the inside of one row of the model list, in one of three forms: a leading row, the header
 * of a section or a model. It holds no state; highlight, selection and whether the row can be
 * moved come from the list, which also owns the element around it with its clicks and drags. A
 * model's metadata is read once and serves both the context size in the row and the tooltip.
 */
import { type ReactNode, useRef } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Icon } from '../../../ui/icons/icon'
import { RowTooltip } from '../../../ui/popups/row-tooltip'
import { ModelIcon } from '../picker-parts'
import { ModelStar, SectionTitle } from './list-parts'
import { formatContextSize, hasModelFacts, metadataOf, ModelFacts } from './model-facts'
import type { ListRow } from './model-list-rows'

type RowContentProps = {
  row: ListRow
  isHighlighted: boolean
  isSelected: boolean
  isMovable: boolean
  hasTooltip: boolean
  end: ReactNode
}

export function ModelListRowContent({ row, isHighlighted, isSelected, isMovable, hasTooltip, end }: RowContentProps) {
  const { t } = useI18n()
  // The tooltip gets the element of the name to place itself by.
  const labelRef = useRef<HTMLElement>(null)
  const check = isSelected && <Icon name="check" className="size-3.5 text-primary" />
  // Only for show: the drag itself belongs to the element that the list draws around this. Of the
  // rows that can be moved, headers are providers and the others are favourites, so the kind is
  // enough to pick the title.
  const handle = isMovable && isHighlighted && (
    <span
      title={t(row.kind === 'header' ? 'chat.modelControls.reorderProviderTitle' : 'chat.modelControls.reorderFavoriteTitle')}
      className="cursor-grab"
    >
      <Icon name="draggable" className="size-3.5 text-muted-foreground" />
    </span>
  )

  if (row.kind === 'leading')
    return (
      <>
        <Icon name={row.icon} className="size-3.5" />
        <bdi className="flex-1 truncate">{row.label}</bdi>
        {check}
      </>
    )
  if (row.kind === 'header') {
    // The arrow tells only the eye whether the section is open, so the same is said in a hidden
    // text.
    return (
      <span className="flex min-w-0 flex-1 items-center gap-2 text-meta font-medium text-muted-foreground">
        <SectionTitle section={row.section} />
        <span className="sr-only">{t(row.isCollapsed ? 'chat.modelControls.sectionCollapsed' : 'chat.modelControls.sectionExpanded')}</span>
        <span className="flex-1" />
        {handle}
        <Icon name={row.isCollapsed ? 'arrow-right-s' : 'arrow-down-s'} className="size-3.5" />
      </span>
    )
  }

  // Only models are left here. Under a provider's header a blank of the icon's width takes the
  // place of the icon, which the header already shows; favourites and recent models mix providers
  // and need their own.
  const { entry, section } = row
  const metadata = metadataOf(entry)
  // The star is made invisible and not removed where it is not wanted, so its room stays and the
  // row doesn't shift under the pointer. Favourites and touch screens show it without a highlight.
  return (
    <>
      {section.kind === 'provider' ? <span className="w-3.5 shrink-0" /> : <ModelIcon providerId={entry.providerId} />}
      <bdi ref={labelRef} className="truncate">
        {entry.label}
      </bdi>
      <span className="sr-only">{entry.provider.name}</span>
      <span className="flex-1 text-micro text-faint-foreground tabular-nums">{formatContextSize(metadata)}</span>
      {end}
      {check}
      {handle}
      <ModelStar
        model={entry}
        isInOption
        className={isHighlighted ? '-me-1.5' : '-me-1.5 not-data-favorite:invisible pointer-coarse:visible!'}
      />
      {hasTooltip && isHighlighted && hasModelFacts(metadata) && (
        // Without room at either side it would lie over the next models. Its size has to stay, or the place would be looked for again.
        <RowTooltip inside={labelRef} delay={450} className="data-[side=bottom]:invisible data-[side=top]:invisible">
          <ModelFacts metadata={metadata} />
        </RowTooltip>
      )}
    </>
  )
}
