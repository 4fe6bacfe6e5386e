/*
 * Shows the labels of an item and the reviewers of a pull request, with a picker to change them.
 * The choices are read from the host and turned into the shape that the picker takes. When it
 * closes with a difference, the added and removed ids go to `actions.run` as one action. Nothing
 * is kept here: what is shown comes from the props, so a change appears once the caller passes new
 * ones.
 */
import type { SourceControlContext } from '../../contract/source-control'
import {
  reviewersSchema,
  trackerLabelsSchema,
  type PullDetail,
  type PullReference,
  type RepositoryReference,
  type Reviewer,
} from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { readFromHost } from '../data/references'
import { itemLabel } from '../items/item-looks'
import { LabelChips, Person } from '../items/item-parts'
import { type Choice, ChoicePicker } from './choice-picker'
import type { ItemActions } from './use-host-actions'

type ControlProps = { context: SourceControlContext; actions: ItemActions }

const labelChoice = (label: RepositoryReference['labels'][number]): Choice => {
  // The name is the id as well, so it is what `change-labels` gets in `add` and `remove`.
  return { id: label.name, text: label.name, content: <LabelChips labels={[label]} /> }
}

/**
 * Only the difference is sent. With `bug` and `docs` set, ticking `ui` and unticking `bug` adds
 * `ui` and removes `bug`, while `docs` isn't mentioned.
 */
export function LabelsControl({ item, context, actions }: ControlProps & { item: RepositoryReference }) {
  const { t } = useI18n()
  const { labels, kind, number } = item
  return (
    <>
      {labels.length === 0 ? <None /> : <LabelChips labels={labels} />}
      <ChoicePicker
        label={t('sourceBoard.labels.edit')}
        searchLabel={t('sourceBoard.labels.search')}
        emptyText={t('sourceBoard.labels.empty')}
        selected={labels.map(labelChoice)}
        load={async (query) => (await readFromHost('labels', trackerLabelsSchema, context, { query })).labels.map(labelChoice)}
        onCommit={(change) =>
          void actions.run(
            { type: 'change-labels', kind, number, ...change },
            { failed: t('sourceBoard.toast.labelsFailed', { reference: itemLabel(item) }) },
          )
        }
        isBusy={actions.isBusy('change-labels')}
      />
    </>
  )
}

/**
 * The host gets the id back; the login only serves the search in the list.
 */
const reviewerChoice = (person: Reviewer): Choice => ({ id: person.id, text: person.login, content: <Person person={person} /> })

export function ReviewersControl({
  pull,
  reviewers,
  context,
  actions,
}: ControlProps & { pull: PullReference; reviewers: PullDetail['reviewers'] }) {
  const { t } = useI18n()
  // `author` may be missing. No login equals undefined, so then nobody is left out.
  const { number, state, author, provider } = pull
  // Nobody can be asked to review their own work at GitHub.
  const isOffered = ({ login }: Reviewer) => provider === 'gitlab' || login !== author?.login
  const load = async (query?: string) => {
    // The author is taken out after the host has answered: a full list of 1000 arrives in the
    // picker as 999, which it still has to take for a full one.
    return (await readFromHost('reviewers', reviewersSchema, context, { query })).reviewers.filter(isOffered).map(reviewerChoice)
  }
  // All reviewers are shown, whatever the state, but only an open pull request gets the picker.
  return (
    <>
      {reviewers.length === 0 ? <None /> : reviewers.map((person) => <Person key={person.id} person={person} />)}
      {state === 'open' && (
        <ChoicePicker
          label={t('sourceBoard.reviewers.edit')}
          searchLabel={t('sourceBoard.reviewers.search')}
          emptyText={t('sourceBoard.reviewers.empty')}
          // At GitHub whoever has given a review can be asked for another one.
          selected={reviewers.filter(({ isAsked }) => isAsked).map(reviewerChoice)}
          load={load}
          onCommit={(change) =>
            void actions.run(
              { type: 'change-reviewers', number, ...change },
              { failed: t('sourceBoard.toast.reviewersFailed', { reference: itemLabel(pull) }) },
            )
          }
          isBusy={actions.isBusy('change-reviewers')}
        />
      )}
    </>
  )
}

function None() {
  const { t } = useI18n()
  return <span className="text-muted-foreground">{t('sourceBoard.meta.none')}</span>
}
