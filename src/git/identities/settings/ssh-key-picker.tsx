/*
 * Lets the user pick an ssh key from two lists: keys the server already keeps, and keys discovered
 * there that must be imported first. useSshKeys reads both lists when the picker mounts and holds
 * them together with the busy and failure state. Picking a kept key reports its id at once, while
 * picking a found one imports it and then reports the id that the import answered.
 */
import { useEffect, useState } from 'react'
import type { FoundSshKey, SshKeys } from '../../../contract/git-identities'
import { useI18n } from '../../../i18n/i18n-provider'
import { explainFailure } from '../../../sessions/describe-failure'
import { LinkButton } from '../../../ui/link-button'
import { Select, SelectContent, SelectGroup, SelectItem, SelectLabel, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { Spinner } from '../../../ui/spinner'
import { discoverSshKeys, getSshKeys, importSshKey } from '../identities-api'

/**
 * `kept` keys have an id that an identity can refer to, `found` ones only a candidate id for
 * importing. `isCut` says that discovery didn't list everything.
 */
type KeyLists = { kept: SshKeys; found: readonly FoundSshKey[]; isCut: boolean }

/**
 * Must have an entry for each problem a key can carry, since both lists look their text up here.
 */
const problemKeys = {
  unreadable: 'settings.sourceControl.ssh.unreadable',
  changed: 'settings.sourceControl.ssh.changed',
  passphrase: 'settings.sourceControl.ssh.passphrase',
  'insecure-permissions': 'settings.sourceControl.ssh.insecurePermissions',
} as const

type SshKeyPickerProps = { id: string; value: string | null; onChange: (id: string) => void; isInvalid?: boolean; describedBy?: string }

/** One of the server's ssh keys. Which one it is the user sees by its fingerprint, and that is what the server goes by. */
export function SshKeyPicker({ id, value, onChange, isInvalid, describedBy }: SshKeyPickerProps) {
  const { t } = useI18n()
  const { lists, failure, isBusy, look, add } = useSshKeys()
  // Until the first read succeeds `lists` is null. Both lists then count as empty, which disables
  // the select.
  const { kept, found: all = [], isCut = false } = lists ?? {}
  const keys = kept?.keys ?? []
  // Leaves out found keys that are already kept, so none is offered twice. With A kept and A, B
  // and one without a fingerprint found, B and the last remain: without a fingerprint there is
  // nothing to compare.
  const found = all.filter(({ fingerprint }) => !fingerprint || !keys.some((key) => key.fingerprint === fingerprint))
  const chosen = keys.find((key) => key.id === value)
  // Waits for `kept`, or a valid key would be reported as gone while the lists load. A kept key
  // with a problem counts as gone too.
  const isGone = Boolean(kept && value && (!chosen || chosen.problem))

  const choose = async (next: string) => {
    // `next` is either the id of a kept key or a candidate id. An import that fails answers null,
    // and the choice stays as it was.
    const candidate = found.find(({ candidateId }) => candidateId === next)
    const added = candidate ? await add(candidate) : next
    if (added) onChange(added)
  }
  const describe = () => {
    // The first case that applies wins. After a failed first read there is nothing to say here, as
    // the alert above shows the failure.
    if (!lists) return failure ? null : t('settings.sourceControl.ssh.loading')
    if (!lists.kept.isSupported) return t('settings.sourceControl.ssh.hostSetup')
    if (keys.length === 0 && found.length === 0) return t('settings.sourceControl.ssh.empty')
    if (isCut) return t('settings.sourceControl.ssh.discoveryTruncated')
    return t('settings.sourceControl.ssh.copied')
  }
  // A choice made while busy is ignored, so two imports can't overlap. A found key without a
  // candidate id can't be imported: it is listed but disabled, with its label as a substitute
  // value.
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <Select
        value={chosen ? chosen.id : ''}
        disabled={keys.length + found.length === 0}
        onValueChange={(next) => isBusy || void choose(next)}
      >
        <SelectTrigger id={id} className="w-full" aria-invalid={isInvalid || undefined} aria-describedby={describedBy}>
          <SelectValue>{chosen ? <bdi>{chosen.label}</bdi> : t('settings.sourceControl.ssh.choose')}</SelectValue>
          {isBusy && <Spinner className="size-3.5" />}
        </SelectTrigger>
        <SelectContent>
          {keys.length > 0 && (
            <SelectGroup>
              <SelectLabel>{t('settings.sourceControl.ssh.inUse')}</SelectLabel>
              {keys.map((key) => (
                <SelectItem key={key.id} value={key.id} disabled={key.problem !== null}>
                  <KeyLine {...key} problem={key.problem && t(problemKeys[key.problem])} />
                </SelectItem>
              ))}
            </SelectGroup>
          )}
          {found.length > 0 && (
            <SelectGroup>
              <SelectLabel>{t('settings.sourceControl.ssh.found')}</SelectLabel>
              {found.map((key) => (
                <SelectItem key={key.label} value={key.candidateId ?? key.label} disabled={!key.candidateId}>
                  <KeyLine {...key} problem={key.problem && t(problemKeys[key.problem])} />
                </SelectItem>
              ))}
            </SelectGroup>
          )}
        </SelectContent>
      </Select>
      {(failure || isGone) && (
        <p role="alert" className="text-meta text-error wrap-anywhere">
          {failure ?? t('settings.sourceControl.ssh.gone')}
        </p>
      )}
      <p className="text-meta text-muted-foreground">
        {describe()}{' '}
        {(lists || failure) && (
          <LinkButton disabled={isBusy} onClick={() => void look()}>
            {t('settings.sourceControl.ssh.lookAgain')}
          </LinkButton>
        )}
      </p>
    </div>
  )
}

/**
 * Callers spread a key and then set `problem`, so the translated text replaces the key's own code.
 */
function KeyLine({ label, fingerprint, problem }: { label: string; fingerprint?: string; problem?: string | null }) {
  return (
    <span className="flex min-w-0 flex-col">
      <bdi className="truncate">
        {label}
        {problem && ` · ${problem}`}
      </bdi>
      {fingerprint && (
        <span dir="ltr" className="truncate font-mono text-micro text-muted-foreground">
          {fingerprint}
        </span>
      )}
    </span>
  )
}

function useSshKeys() {
  const [lists, setLists] = useState<KeyLists | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)

  // Never rejects: a failure is stored as text and answered as null, so callers only check for
  // null. Each run clears the failure of the one before.
  const run = async <Answer,>(work: () => Promise<Answer>): Promise<Answer | null> => {
    setBusy(true)
    setFailure(null)
    try {
      return await work()
    } catch (error) {
      setFailure(explainFailure(error))
      return null
    } finally {
      setBusy(false)
    }
  }
  // The lists are replaced only after a successful read, so a failed one leaves the former lists
  // usable.
  const look = () => run(async () => setLists(await readLists()))
  /** Answers the id that it has from then on. */
  const add = (key: FoundSshKey) =>
    run(async () => {
      // The import answers the kept keys along with the new id. With `kept` replaced, the
      // fingerprint filter can drop the key from the found ones without another discovery.
      const { importedId, ...kept } = await importSshKey(key)
      setLists((known) => known && { ...known, kept })
      return importedId
    })
  // Goes around run, so `isBusy` stays false and the loading text shows instead of the spinner.
  // `void` matters, because React would take a returned promise for a cleanup function.
  useEffect(() => void readLists().then(setLists, (error: unknown) => setFailure(explainFailure(error))), [])
  return { lists, failure, isBusy, look, add }
}

async function readLists(): Promise<KeyLists> {
  // Both are asked at the same time, and if either fails the whole read fails.
  const [kept, { found, isCut }] = await Promise.all([getSshKeys(), discoverSshKeys()])
  return { kept, found, isCut }
}
