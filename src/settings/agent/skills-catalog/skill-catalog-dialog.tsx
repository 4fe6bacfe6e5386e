/*
 * Takes the address of a repository, has it scanned for skills and saves it as a catalog. The
 * user's catalogs are loaded first: an edit waits for its entry, because the form copies it into
 * its fields on mount, while a new catalog can be typed at once. One submit button scans as long
 * as the place is unproven and saves after that. A scan is kept together with the fields it was
 * asked for, so it stops counting when they change. After a save the dialog closes, then the store
 * is reloaded and the saved source selected.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillCatalogError } from '../../../contract/config'
import type { SkillCatalog } from '../../../contract/settings'
import { formatList } from '../../../i18n/format-list'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import { randomId } from '../../../lib/random-id'
import { mayLoseText } from '../../../shell/unsaved-forms'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { Input } from '../../../ui/input'
import { Placeholder } from '../../../ui/placeholder'
import { Spinner } from '../../../ui/spinner'
import { useLastShown } from '../../../ui/use-last-shown'
import { getSettingsDirectory } from '../kit/settings-directory'
import { CatalogIdentity } from './catalog-identity'
import { repositoryDisplayName } from './repository-names'
import { changeUserCatalogs, loadUserCatalogs } from './user-catalogs'

/** `catalogId` null: a new one. */
export type CatalogEditing = { catalogId: string | null }

type SkillCatalogDialogProps = {
  /** Null: closed. */
  editing: CatalogEditing | null
  /**
   * Called directly after a save and by the cancel button; other ways of closing ask first whether
   * text may be lost.
   */
  onClose(): void
}

/** Adds a repository to the user's catalogs, or changes one of them. */
export function SkillCatalogDialog({ editing, onClose }: SkillCatalogDialogProps) {
  const { t } = useI18n()
  // Created here and handed down to the form, so that the dialog can read its data-unsaved
  // attribute without holding the fields itself.
  const form = useRef<HTMLFormElement>(null)
  // Whether the dialog is open follows from `editing`, but its content is drawn from this value.
  const shown = useLastShown(editing)
  // The attribute is text in the DOM, hence the comparison with 'true'. While no form is mounted,
  // as during loading, the ref is null and nothing counts as unsaved.
  const close = async () => {
    if (await mayLoseText(() => form.current?.dataset.unsaved === 'true')) onClose()
  }
  return (
    <Dialog open={editing !== null} onOpenChange={(isOpen) => !isOpen && void close()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{t(shown?.catalogId ? 'settings.skills.catalog.edit.title' : 'settings.skills.catalog.add.title')}</DialogTitle>
          <DialogDescription>{t('settings.skills.catalog.add.description')}</DialogDescription>
        </DialogHeader>
        {shown && <CatalogLoader formRef={form} catalogId={shown.catalogId} onClose={onClose} />}
      </DialogContent>
    </Dialog>
  )
}

type FormProps = CatalogEditing & { formRef: React.RefObject<HTMLFormElement | null>; onClose(): void }

/**
 * Decides between form, placeholder and message. A new catalog gets its form right away, whatever
 * the state of the list; an edit gets it once its entry is found, and otherwise learns whether the
 * entry is gone or the settings couldn't be read.
 */
function CatalogLoader(props: FormProps) {
  const { t } = useI18n()
  // Undefined until the answer comes, null when the settings can't be read. The two must stay
  // apart: one shows a placeholder, the other an error.
  const [catalogs, setCatalogs] = useState<readonly SkillCatalog[] | null | undefined>()
  useEffect(() => {
    // Cleared on unmount, so that an answer that comes late doesn't set state.
    let isCurrent = true
    void loadUserCatalogs().then((loaded) => isCurrent && setCatalogs(loaded))
    return () => {
      isCurrent = false
    }
  }, [])
  const entry = catalogs?.find(({ id }) => id === props.catalogId)
  // `entry` has to be there before an edit mounts the form, as the fields take their initial
  // values from it once and don't follow it later.
  if (!props.catalogId || entry) return <CatalogForm {...props} catalogs={catalogs} entry={entry} />
  if (catalogs === undefined) return <Placeholder isBusy className="h-auto" />
  return (
    <>
      <p role="alert" className="text-ui text-error">
        {t(catalogs ? 'settings.skills.catalog.add.gone' : 'settings.skills.catalog.add.settingsUnread')}
      </p>
      <DialogFooter>
        <Button variant="outline" size="sm" onClick={props.onClose}>
          {t('dialog.common.actions.close')}
        </Button>
      </DialogFooter>
    </>
  )
}

type CatalogFormProps = FormProps & {
  /** Null: they can't be read. Undefined: not yet. */
  catalogs: readonly SkillCatalog[] | null | undefined
  /**
   * The catalog being edited; absent for a new one.
   */
  entry?: SkillCatalog
}

/** What was found in the repository, as long as the fields still say the same. */
type Scan = { of: string; names: readonly string[] } | { of: string; error: SkillCatalogError }

/**
 * Holds the fields as typed and derives the rest on each render: whether they changed, whether the
 * place is taken, and whether submitting means a scan or a save. The identity takes part in the
 * scan but not in the search for duplicates.
 */
function CatalogForm({ formRef, catalogId, catalogs, entry, onClose }: CatalogFormProps) {
  const { t } = useI18n()
  const [name, setName] = useState(entry?.label ?? '')
  const [repository, setRepository] = useState(entry?.source ?? '')
  const [folder, setFolder] = useState(entry?.subpath ?? '')
  const [gitIdentityId, setGitIdentityId] = useState(entry?.gitIdentityId)
  const [lastScan, setScan] = useState<Scan | null>(null)
  // The fields that a running scan was asked for, not a mere flag: after an edit the button is
  // free again for another scan.
  const [scanning, setScanning] = useState<string | null>(null)
  // The newest scan request, compared by object identity. It is a ref because a running `look` has
  // to see the present value, not the one from its own render.
  const latest = useRef<object | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)

  const source = repository.trim()
  const subpath = folder.trim()
  const place = placeOf({ source, subpath })
  // Stands for what a scan depends on. For "acme/skills" with no folder and no identity it is
  // '["acme/skills",""] undefined'. The name of the catalog isn't part of it, so renaming keeps
  // the result.
  const asked = `${place} ${gitIdentityId}`
  // A result for other fields is ignored rather than deleted, so it counts again when the user
  // changes them back before another scan.
  const scan = lastScan?.of === asked ? lastScan : null
  const isScanning = scanning === asked
  const names = scan && 'names' in scan ? scan.names : []
  // The entry being edited is left out, or it would be a duplicate of itself. Until the list is
  // loaded nothing is reported, but saving is blocked then as well.
  const isDuplicate = catalogs?.some((other) => other.id !== catalogId && placeOf(other) === place) ?? false
  const isSameIdentity = gitIdentityId === entry?.gitIdentityId
  // An entry whose place and identity are unchanged needs no scan, so a catalog can be renamed
  // without one.
  const isSamePlace = entry !== undefined && placeOf(entry) === place && isSameIdentity
  const isChanged =
    name !== (entry?.label ?? '') || repository !== (entry?.source ?? '') || folder !== (entry?.subpath ?? '') || !isSameIdentity
  /** Nothing is saved before it is clear that there are skills. */
  const isKnown = isSamePlace || names.length > 0
  // Saving needs the loaded list; scanning doesn't. A scan that found nothing leaves the place
  // unknown, so the button offers to scan again.
  const canSubmit = source !== '' && !isDuplicate && (isKnown ? Boolean(catalogs) : !isScanning)

  // Scans what the fields say now. `asked` and `request` keep the values of this render, so the
  // result is filed under what was really asked, even if the user types on meanwhile.
  const look = async () => {
    setProblem(null)
    setScan(null)
    setScanning(asked)
    const request = { source, subpath: subpath || undefined, gitIdentityId }
    latest.current = request
    const answer = await useSkillsCatalogStore.getState().scanRepo(request)
    // A later scan has taken over. Going on would end its busy state and replace its result with
    // an older one.
    if (latest.current !== request) return
    setScanning(null)
    setScan(answer.ok ? { of: asked, names: answer.items.map(({ skillName }) => skillName) } : { of: asked, error: answer.error })
  }
  // Writes the catalog, and stays open with a message if that fails.
  const save = async () => {
    setProblem(null)
    setSaving(true)
    // Spreading the entry first keeps properties that this form doesn't edit. A blank name falls
    // back to the one derived from the address: "acme/skills.git" becomes "acme/skills".
    const saved: SkillCatalog = {
      ...entry,
      id: catalogId ?? `custom:${randomId()}`,
      label: name.trim() || repositoryDisplayName(source),
      source,
      subpath: subpath || undefined,
      gitIdentityId,
    }
    // Works on the list it is handed, not on `catalogs`, which dates from when the dialog was
    // opened. A known id is replaced in its place, which keeps the order; an unknown one goes to
    // the end.
    const isSaved = await changeUserCatalogs((present) => {
      const isThere = present.some(({ id }) => id === saved.id)
      return isThere ? present.map((other) => (other.id === saved.id ? saved : other)) : [...present, saved]
    })
    setSaving(false)
    if (!isSaved) return setProblem(t('settings.skills.catalog.add.saveFailed'))
    onClose()
    // From here on only the store is used, since the form may be unmounted. Without a successful
    // reload the selection stays as it was.
    const { loadCatalog, loadSource, setSelectedSource } = useSkillsCatalogStore.getState()
    if (!(await loadCatalog({ refresh: true, directory: getSettingsDirectory() }))) return
    setSelectedSource(saved.id)
    void loadSource(saved.id)
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Checked here as well as on the button, so that a submit can't start a second save or a scan
    // that is already running.
    if (canSubmit && !isSaving) void (isKnown ? save() : look())
  }
  const saveLabel = catalogId ? 'settings.skills.catalog.edit.actions.save' : 'settings.skills.catalog.add.actions.addCatalog'
  return (
    <form ref={formRef} data-unsaved={isChanged} className="flex flex-col gap-4" onSubmit={submit}>
      <fieldset disabled={isSaving} className="contents">
        <Field
          label={t('settings.skills.catalog.add.field.repository')}
          hint={t('settings.skills.catalog.add.field.repositoryHint')}
          placeholder={t('settings.skills.catalog.shared.field.repositoryPlaceholder')}
          value={repository}
          onChange={setRepository}
        />
        <Field
          label={t('settings.skills.catalog.add.field.optionalSubpath')}
          hint={t('settings.skills.catalog.add.field.optionalSubpathHint')}
          placeholder={t('settings.skills.catalog.shared.field.subpathPlaceholder')}
          value={folder}
          onChange={setFolder}
        />
        <CatalogIdentity identityId={gitIdentityId} source={source} disabled={isSaving} onChange={setGitIdentityId} />
        <Field
          label={t('settings.skills.catalog.add.field.catalogName')}
          placeholder={source ? repositoryDisplayName(source) : t('settings.skills.catalog.add.field.catalogNamePlaceholder')}
          value={name}
          onChange={setName}
        />
      </fieldset>
      <div role="status" className="text-ui break-words empty:hidden">
        {scan && 'names' in scan && <FoundSkills names={names} />}
        {isDuplicate && <p className="text-warning">{t('settings.skills.catalog.add.duplicateMessage')}</p>}
      </div>
      {scan && 'error' in scan && (
        <div role="alert" className="text-ui break-words">
          <p className="text-error">
            <bdi>{scan.error.message}</bdi>
          </p>
          {scan.error.kind === 'authRequired' && <p className="text-muted-foreground">{t('settings.skills.catalog.page.error.signIn')}</p>}
        </div>
      )}
      {catalogs === null && (
        <p role="alert" className="text-ui text-error">
          {t('settings.skills.catalog.add.settingsUnread')}
        </p>
      )}
      {problem && (
        <p role="alert" className="text-ui text-error">
          {problem}
        </p>
      )}
      <DialogFooter>
        <Button variant="outline" size="sm" disabled={isSaving} onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button type="submit" size="sm" disabled={!canSubmit || isSaving}>
          {isScanning && <Spinner />}
          {t(
            isKnown
              ? saveLabel
              : isScanning
                ? 'settings.skills.catalog.shared.actions.scanning'
                : 'settings.skills.catalog.shared.actions.scan',
          )}
        </Button>
      </DialogFooter>
    </form>
  )
}

/**
 * A key for comparing places. JSON keeps the two parts apart, where plain joining would make "a b"
 * with "c" equal to "a" with "b c". A missing folder equals a blank one.
 */
function placeOf({ source, subpath = '' }: Pick<SkillCatalog, 'source' | 'subpath'>): string {
  return JSON.stringify([source.trim(), subpath.trim()])
}

/**
 * With ten skills the first eight are listed, followed by an ellipsis, while the count still says
 * ten.
 */
const mostNames = 8

function FoundSkills({ names }: { names: readonly string[] }) {
  const { t } = useI18n()
  const text = formatList(names.length > mostNames ? [...names.slice(0, mostNames), '…'] : names)
  if (names.length === 0) return <p className="text-warning">{t('settings.skills.catalog.add.noSkillsFound')}</p>
  return (
    <p>
      {t(byCount(names.length, 'settings.skills.catalog.add.scanResult.one', 'settings.skills.catalog.add.scanResult'), {
        count: names.length,
        names: text,
      })}
    </p>
  )
}

type FieldProps = { label: string; hint?: string; placeholder: string; value: string; onChange(value: string): void }

/**
 * One id ties the label to the input and, with a suffix, the input to its hint. Without a hint
 * aria-describedby is left off, so it doesn't point at nothing.
 */
function Field({ label, hint, placeholder, value, onChange }: FieldProps) {
  const id = useId()
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="text-ui font-medium">
        {label}
      </label>
      <Input
        id={id}
        dir="auto"
        value={value}
        placeholder={placeholder}
        aria-describedby={hint && `${id}hint`}
        onChange={(event) => onChange(event.target.value)}
      />
      {hint && (
        <p id={`${id}hint`} className="text-meta text-muted-foreground">
          {hint}
        </p>
      )}
    </div>
  )
}
