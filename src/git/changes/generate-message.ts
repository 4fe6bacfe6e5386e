/*
 * Builds a prompt from the selected files' names, recent commit subjects and a digest of diffs,
 * and has a small model answer with a subject and highlights. Diffs that can't be read and a
 * missing history become short notes in the prompt, so they don't stop the work. An answer without
 * a subject does.
 */
import { useConfigStore } from '../../config/config-store'
import { renderMagicPrompt } from '../../config/magic-prompts'
import { askSmallModel } from '../../config/models/ask-small-model'
import type { ChangedFile } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { readJsonReply } from '../../lib/read-json-reply'
import { holdsSecret, isSecretPath } from '../../lib/secret-files'
import { captureRuntime } from '../../runtime/runtime-guard'
import { getGitLog } from '../api/branches-api'
import { getGitDiff } from '../api/changes-api'

type GeneratedMessage = { subject: string; highlights: string[] }

const mostFiles = 40
const mostCharacters = 60_000
/**
 * Four diffs of this length fit into the digest. With the empty lines between them they take
 * 48,008 characters, and a fifth would make 60,008.
 */
const longestFile = 12_000
const exampleCommits = 12

/**
 * Has the small model write a message for these files. `staged`: for what of them is staged, else for all that has changed in them.
 * New files go to it by name only: nobody may have looked yet whether they hold secrets.
 */
export async function generateCommitMessage(directory: string, files: readonly ChangedFile[], staged: boolean): Promise<GeneratedMessage> {
  const runtime = captureRuntime()
  const [subjects, digest] = await Promise.all([readSubjects(directory), buildDigest(directory, files, staged)])
  // The list of names holds all the files, also those past `mostFiles` whose diffs are left out.
  const [system, instructions] = await Promise.all([
    renderMagicPrompt('git.commit.generate.visible'),
    renderMagicPrompt('git.commit.generate.instructions', {
      selected_files: files.map(({ path }) => `- ${path}`).join('\n'),
      recent_commits: subjects,
    }),
  ])
  // Checked after the waiting and before anything goes to the model, so that diffs read under one
  // runtime aren't sent under another.
  runtime.assertCurrent()
  const { settingsGitmojiEnabled } = useConfigStore.getState()
  const wish = settingsGitmojiEnabled ? '\n\nBegin the subject with the code of the gitmoji that fits it best, such as ":bug:".' : ''
  const prompt = `${instructions}${wish}\n\nDiffs of the selected files:\n${digest}`
  return readMessage(await askSmallModel(directory, system, prompt))
}

async function readSubjects(directory: string): Promise<string> {
  const log = await getGitLog(directory, { maxCount: exampleCommits }).catch(() => null)
  if (!log) return '(recent commits unavailable)'
  return log.all.map(({ message }) => `- ${message.slice(0, 120)}`).join('\n') || '(no commits yet)'
}

async function buildDigest(directory: string, files: readonly ChangedFile[], staged: boolean): Promise<string> {
  const texts = await Promise.all(
    files.slice(0, mostFiles).map(async ({ path, from, index }) => {
      // This comes before the diff is fetched, so the content of a new file isn't even read here.
      if (index === '?' || index === 'A') return `--- ${path} (a new file)`
      // A renamed file is judged by its old name too, as its diff may show what was in there.
      if ([path, from].some((name) => name && isSecretPath(name))) return `--- ${path} (holds secrets, not shown)`
      const diff = await getGitDiff(directory, { path, from, ...(staged ? { staged } : { since: 'HEAD' }) }).then(
        (answer) => answer.diff,
        () => '',
      )
      // The whole diff is searched before it is cut, so a secret beyond the cut still holds the
      // file back.
      if (holdsSecret(diff)) return `--- ${path} (holds secrets, not shown)`
      return diff.trim() ? diff.slice(0, longestFile) : `--- ${path} (no textual diff available)`
    }),
  )
  let digest = ''
  for (const text of texts) {
    // The first text that doesn't fit ends the digest, even if a later one is shorter. Texts stay
    // whole this way.
    if (digest.length + text.length > mostCharacters) return `${digest}\n[remaining diffs truncated]`
    digest += `${text}\n\n`
  }
  // With 45 files the note says that 5 were omitted.
  return files.length > mostFiles ? `${digest}[${files.length - mostFiles} more selected files omitted]` : digest
}

/**
 * A reply that is no object, or whose subject is missing or blank, throws. Highlights are
 * optional: anything but text is dropped, and so are blank ones.
 */
function readMessage(text: string): GeneratedMessage {
  const reply = readJsonReply(text)
  const object = isRecord(reply) ? reply : null
  const subject = typeof object?.subject === 'string' ? object.subject.trim() : ''
  if (!subject) throw new Error(translateNow('gitView.commit.noUsableAnswer'))
  const highlights = Array.isArray(object?.highlights) ? object.highlights : []
  return {
    subject,
    highlights: highlights
      .filter((one): one is string => typeof one === 'string')
      .map((one) => one.trim())
      .filter(Boolean),
  }
}
