/*
 * Collects name, place, starting files, network and keys for a new space and creates it with one
 * request. Defaults are not copied into state: a choice of null means untouched, and what the
 * hooks have read decides, so a late answer still moves the form until the user chooses. Keys and
 * network hang together, since the domains of a provider whose key is given are allowed as well.
 * Submitting waits for the readings its defaults depend on. The new space is entered into the
 * store before the dialog closes, and only then is it started.
 */
import { type FormEvent, type ReactNode, useCallback, useRef, useState } from 'react'
import { type NewSpace, spaceEntry, type SpacePlaceId } from '../../contract/spaces'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { formatFileSize } from '../../i18n/file-size'
import { byCount } from '../../i18n/plural-forms'
import { useConfigStore } from '../../config/config-store'
import { useDirectoryBranch } from '../../git/state/use-branches'
import { randomId } from '../../lib/random-id'
import { getRuntimeApis } from '../../runtime/apis'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { projectSetupCommandsFor } from '../../sessions/projects/project-setup'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { selectText } from '../../ui/select-text'
import { Spinner } from '../../ui/spinner'
import { enterNewSpace } from '../state/spaces-store'
import { startInNewSpace } from '../state/start-in-new-space'
import { Choice } from './choice'
import { DomainList, readDomains } from './domain-list'
import { KeyField } from './key-field'
import { KeyProviderProblem } from './key-provider-problem'
import { PlaceProblem } from './place-problem'
import { FileList, useGaps, useHasNoCommit, useUncommittedFiles } from './starting-files'
import { suggestDomains } from './suggested-domains'
import { useMachine, usePlace } from './use-places'
import { useRead } from '../../kit/use-read'
import { isKeyComplete, type KeyChoice, type KeyProvider, noKey, toGrantRequest, useKeyProviders, usualKeyChoice } from './provider-keys'

/** In bytes. An agent and a build fit in it. */
const usualMemory = 3.5 * 1024 ** 3

type CreateSpaceDialogProps = { project: ProjectRecord; projectName: string; number: number; onClose(): void }

/** Asks what a new space begins with, and what it may reach. */
export function CreateSpaceDialog({ project, projectName, number, onClose }: CreateSpaceDialogProps) {
  const { t } = useI18n()
  const { machine } = useMachine()
  const [chosenPlace, setPlace] = useState<SpacePlaceId | null>(null)
  // Both places are looked up whatever is chosen. The default below has to weigh one against the
  // other, and hooks may not depend on a condition.
  const places = { docker: usePlace('docker'), machine: usePlace('machine', machine) }
  // Docker is the default, also while its check is still running. Only if it has a problem and the
  // machine is available does the default move to 'machine'. A place the user has chosen stays,
  // even with a problem, which is then shown.
  const placeId = chosenPlace ?? (places.docker.problem && places.machine.place?.available ? 'machine' : 'docker')
  const { place, problem, check } = places[placeId]
  const { value: files, isReading: isReadingFiles } = useUncommittedFiles(project.path)
  // Keeps "not known" apart from "none": without a list this is no number, and with an empty list
  // it is 0. The default start and the choices on screen depend on that difference.
  const uncommitted = files && files.length
  const { missing, hasLargeFiles } = useGaps(project.path, files)
  const hasNoCommit = useHasNoCommit(project.path)
  const branch = useDirectoryBranch(project.path)
  const keyProviders = useKeyProviders(project.path)
  const { providers } = keyProviders
  const currentProvider = useConfigStore((state) => state.currentProviderId)
  // The suggestion is worked out once, at mount. Another number or language later doesn't
  // overwrite what may have been edited by then.
  const [name, setName] = useState(() => t('spaces.create.defaultName', { number }))
  const [chosenStart, setStart] = useState<NewSpace['start'] | null>(null)
  const [mode, setMode] = useState<NewSpace['network']['mode']>('allowlist')
  const { value: suggested, isReading: isReadingNames } = useSuggestedDomains(project.path)
  // Null as long as the list is untouched. The first addition or removal stores the whole list,
  // suggestions included, and from then on new suggestions no longer count.
  const [chosenDomains, setDomains] = useState<readonly string[] | null>(null)
  // Text that is still in the field. It is kept here and not in the list component, because
  // `submit` reads it, too.
  const [typedDomains, setTypedDomains] = useState('')
  // Holds only the providers whose choice was changed. The others get their default from
  // `choiceOf` on each render.
  const [keys, setKeys] = useState<Record<string, KeyChoice>>({})
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  const memory = place?.setup.memoryBytes ?? null
  // With 2 GiB, 2,147,483,648 bytes, this is true, as the bound is 3,758,096,384. Unknown memory
  // gives no warning. A small place is only pointed out and can still be used.
  const isSmall = memory !== null && memory < usualMemory
  const domains = chosenDomains ?? suggested ?? []
  // With 0 files the default is 'clean', with 3 it is 'uncommitted'. An unknown number also gives
  // 'uncommitted', so if the reading ends without a list, the files are not silently left out.
  const start = chosenStart ?? (uncommitted === 0 ? 'clean' : 'uncommitted')
  // The user's own choice comes first. Without one, the provider in current use gets its usual key
  // and the others none, so no further key is handed over unasked.
  const choiceOf = (provider: KeyProvider) => keys[provider.id] ?? (provider.id === currentProvider ? usualKeyChoice(provider) : noKey)
  const given = providers.filter((provider) => choiceOf(provider).source !== 'none')
  // A key is of no use to a space that can't ask its provider.
  const ofProviders = given.flatMap(({ domain }) => domain ?? [])
  // Domains of providers come first, and the set drops repeats: X from a provider and X, Y from
  // the list give X, Y. They are computed and never stored in `chosenDomains`, so they leave the
  // list again when the key is withdrawn.
  const allowed = [...new Set([...ofProviders, ...domains])]
  // What is not known yet would be left out, though it would be chosen a moment later.
  const isReading = (isReadingFiles && chosenStart === null) || (isReadingNames && chosenDomains === null) || keyProviders.isReading
  // A place that is still being checked is not available and holds the form back. With no key
  // given, `every` is true for the empty list: a space without keys is allowed and only brings a
  // warning.
  const isComplete =
    !isReading &&
    !hasNoCommit &&
    name.trim() !== '' &&
    place?.available === true &&
    given.every((provider) => isKeyComplete(choiceOf(provider)))

  /** Pressed again after a lost answer, it is the same request. With another choice it is another one. */
  const lastRequest = useRef({ text: '', id: '' })
  // Compares the body before the id is added to it. Sending A twice gives one id, and changing to
  // B gives another. Going back to A gives a third, as only the last request is remembered. Two
  // equal choices must yield the same text, which the fixed order of fields in `submit` provides.
  const idOf = (body: NewSpace) => {
    const text = JSON.stringify(body)
    if (lastRequest.current.text !== text) lastRequest.current = { text, id: randomId() }
    return lastRequest.current.id
  }

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (!isComplete || isBusy) return
    // A domain that was typed but not added yet still counts.
    const typed = readDomains(typedDomains)
    // Stops before anything is busy, so the text can be corrected at once. In the open mode the
    // field isn't shown and its rest is ignored.
    if (mode === 'allowlist' && typed.rest) return setError(t('spaces.create.network.domainInvalid', { text: typed.rest }))
    const runtime = captureRuntime()
    setBusy(true)
    setError(null)
    try {
      // An open network sends no domains, though the form keeps them for a switch back. The setup
      // commands are awaited inside the `try`, so a failure to get them is shown like a refusal of
      // the server. This wait is also why the runtime has to be checked once more before the
      // request.
      const body: NewSpace = {
        projectDirectory: project.path,
        placeId: place.id,
        name,
        start,
        network: { mode, domains: mode === 'allowlist' ? [...new Set([...allowed, ...typed.domains])] : [] },
        setupCommands: await projectSetupCommandsFor(project, 'space'),
        grants: given.map((provider) => toGrantRequest(provider, choiceOf(provider))),
      }
      // Its keys are for no other server.
      runtime.assertCurrent()
      const space = await callServer('/api/spaces', spaceEntry, { method: 'POST', body: { ...body, requestId: idOf(body) } })
      // The store must know the space before work in it starts. Starting isn't awaited: the space
      // exists by now, so a failure there is no longer one of this form, and the dialog can go.
      // The busy state stays set, which keeps a second submit out until then.
      enterNewSpace(space)
      onClose()
      void startInNewSpace(space, project)
    } catch (refusal) {
      // Choices and the remembered request stay, so pressing again with nothing changed repeats
      // the same request id.
      setError(explainFailure(refusal))
      setBusy(false)
    }
  }

  // While the request runs, neither the dialog's own ways of closing nor the cancel button work,
  // so its error still has a place to appear. Of the hints about the starting files only the
  // missing commit blocks submitting. Large files and missing submodules are just mentioned.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isBusy && onClose()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>{t('spaces.create.title')}</DialogTitle>
          <DialogDescription>{t('spaces.create.description', { project: projectName })}</DialogDescription>
        </DialogHeader>
        <form noValidate className="flex flex-col gap-5" onSubmit={submit}>
          <label className="flex flex-col gap-1">
            {t('spaces.create.name')}
            <Input value={name} onFocus={selectText} onChange={(event) => setName(event.target.value)} />
          </label>
          {machine && (
            <Part
              label={t('spaces.create.place.label')}
              info={placeId === 'machine' ? t('spaces.create.place.keysOnMachine', { machine }) : undefined}
            >
              <Choice
                group="place"
                label={t('spaces.create.place.docker')}
                isChosen={placeId === 'docker'}
                onChoose={() => setPlace('docker')}
              />
              <Choice group="place" label={machine} isChosen={placeId === 'machine'} onChoose={() => setPlace('machine')} />
            </Part>
          )}
          <Part label={t('spaces.create.start.label')} info={t('spaces.create.start.ignored')}>
            <Choice
              group="start"
              label={t('spaces.create.start.clean')}
              // It is the project's own, also for whoever comes from one of its worktrees.
              info={branch ?? undefined}
              isChosen={start === 'clean'}
              onChoose={() => setStart('clean')}
            />
            {uncommitted !== 0 && (
              <Choice
                group="start"
                label={t('spaces.create.start.uncommitted')}
                info={
                  uncommitted
                    ? t(byCount(uncommitted, 'spaces.create.start.filesSingle', 'spaces.create.start.filesPlural'), { count: uncommitted })
                    : undefined
                }
                isChosen={start === 'uncommitted'}
                onChoose={() => setStart('uncommitted')}
              >
                {files && files.length > 0 && <FileList files={files} />}
              </Choice>
            )}
            {hasNoCommit && <p className="text-warning">{t('spaces.create.start.noCommit')}</p>}
            {hasLargeFiles && <p className="text-warning">{t('spaces.create.start.largeFiles')}</p>}
            {missing.length > 0 && (
              <p className="text-warning">{t('spaces.create.start.missingSubmodules', { paths: formatList(missing) })}</p>
            )}
          </Part>
          <Part label={t('spaces.create.network.label')} info={t('spaces.create.network.info')}>
            <Choice
              group="network"
              label={t('spaces.create.network.allowlist')}
              isChosen={mode === 'allowlist'}
              onChoose={() => setMode('allowlist')}
            >
              <DomainList
                domains={allowed}
                fixed={ofProviders}
                addLabel={t('spaces.create.network.add')}
                onAdd={(added) => setDomains([...new Set([...domains, ...added])])}
                text={typedDomains}
                onType={setTypedDomains}
                onRemove={(domain) => setDomains(domains.filter((other) => other !== domain))}
              />
            </Choice>
            <Choice
              group="network"
              label={t('spaces.create.network.open')}
              info={t('spaces.create.network.openWarning')}
              isWarning
              isChosen={mode === 'open'}
              onChoose={() => setMode('open')}
            />
          </Part>
          {!keyProviders.isReading && (
            <Part label={t('spaces.create.keys.label')} info={providers.length > 0 ? t('spaces.create.keys.info') : undefined}>
              <KeyProviderProblem reading={keyProviders} />
              {providers.map((provider) => (
                <KeyField
                  key={provider.id}
                  provider={provider}
                  choice={choiceOf(provider)}
                  onChange={(choice) => setKeys({ ...keys, [provider.id]: choice })}
                />
              ))}
            </Part>
          )}
          {isReading && (
            <p className="flex items-center gap-2 text-muted-foreground">
              <Spinner />
              {t('spaces.create.reading')}
            </p>
          )}
          {!place && !problem && (
            <p className="flex items-center gap-2 text-muted-foreground">
              <Spinner />
              {t('spaces.create.checking')}
            </p>
          )}
          {problem && <PlaceProblem message={problem} remedy={place?.setup.remedy} onCheck={check} />}
          {isSmall && <p className="text-warning">{t('spaces.place.lowMemory', { size: formatFileSize(memory!) })}</p>}
          {providers.length > 0 && given.length === 0 && <p className="text-warning">{t('spaces.create.keys.noneChosen')}</p>}
          {error && (
            <p role="alert" className="text-error">
              {error}
            </p>
          )}
          <DialogFooter>
            <Button type="button" variant="outline" size="sm" disabled={isBusy} onClick={onClose}>
              {t('spaces.create.cancel')}
            </Button>
            <Button type="submit" size="sm" disabled={!isComplete || isBusy}>
              {isBusy && <Spinner />}
              {t('spaces.create.submit')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The legend names the group for screen readers, so the radio buttons inside are read with their
 * question. `min-w-0` is needed because a fieldset otherwise refuses to become narrower than its
 * content, and long paths would widen the dialog.
 */
function Part({ label, info, children }: { label: string; info?: string; children: ReactNode }) {
  return (
    <fieldset className="flex min-w-0 flex-col gap-2">
      <legend className="mb-1 font-medium">{label}</legend>
      {children}
      {info && <p className="text-meta text-muted-foreground">{info}</p>}
    </fieldset>
  )
}

/**
 * Guesses from the names directly in the project folder. Neither subfolders nor the content of
 * files are looked at.
 */
function useSuggestedDomains(folder: string) {
  // The callback stays the same until the folder changes, so a render caused by typing doesn't
  // pass a new one to `useRead`.
  return useRead(
    useCallback(async () => {
      // Relies on a runtime that offers file access. Without it this throws inside the async
      // function, so it reaches `useRead` as a rejection and not the render.
      const { entries } = await getRuntimeApis()!.files!.listDirectory(folder)
      return suggestDomains(entries.map(({ name }) => name))
    }, [folder]),
  )
}
