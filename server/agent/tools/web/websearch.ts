/*
 * Searches the web for an agent once it is settled which provider may do it. After `call.allow`,
 * the choice for the location comes first, then the one remembered for the session, and only when
 * both are missing is the user asked by a form. The choice is remembered for that session, and the
 * results are answered as blocks of markdown.
 */
import { chosenSearch, searchProviders, searchTheWeb } from '../../catalog/web-search'
import type { Run } from '../../kernel'
import { perKernel } from '../per-kernel'
import { ToolFailure, type Tool } from '../tool'

type SearchInput = { query: string; numResults?: number; type?: string }

/** What the user chose when asked, for each session. */
const answers = perKernel(() => new Map<string, string | false>())

export const websearch: Tool<SearchInput> = async (input, call) => {
  await call.allow({ action: 'websearch', resources: [input.query], metadata: { query: input.query } })
  const location = await call.run.kernel.locate(call.directory)
  const remembered = answers(call.run.kernel)
  // `??` matters here: `false` is a remembered answer, and `||` would ask the user again.
  const chosen = (await chosenSearch(location)) ?? remembered.get(call.run.sessionID) ?? (await askForProvider(call.run))
  // Stored before the check below, so that "Turn off" is remembered, too.
  remembered.set(call.run.sessionID, chosen)
  if (chosen === false) throw new ToolFailure('Web search is turned off.', 'websearch.off')

  // What is remembered is the word `random`, not the provider drawn, so every search draws anew.
  const provider = chosen === 'random' ? searchProviders[Math.floor(Math.random() * searchProviders.length)]!.id : chosen
  // Without `numResults` the end is `undefined`, and `slice` keeps all results.
  const results = searchTheWeb(input.query, provider).slice(0, input.numResults)
  const texts = results.map(({ url, title, content, time }) =>
    [
      `## [${title ?? url}](${url})`,
      ...(time.published === undefined ? [] : [`Published: ${new Date(time.published).toISOString().slice(0, 10)}`]),
      ...(content ? [content] : []),
    ].join('\n'),
  )
  return { text: texts.join('\n\n') || 'No search results found.', metadata: { provider } }
}

/** The first search asks whether there may be any, and by whom. */
async function askForProvider(run: Run): Promise<string | false> {
  const providers = searchProviders.map(({ id, name }) => ({ value: id, label: name }))
  const ask = async (key: 'choice' | 'provider', options: { value: string; label: string }[]) => {
    const answer = await run.askForm({
      title: 'Web search',
      metadata: { kind: 'websearch.provider' },
      fields: [{ key, type: 'string', title: 'May the agent search the web?', required: true, options }],
    })
    // "Not now" is an answer for this search only.
    if (!answer) throw new ToolFailure('The user did not allow a web search.', 'websearch.dismissed')
    return String(answer[key])
  }
  const choice = await ask('choice', [
    { value: 'random', label: 'Allow' },
    { value: 'choose', label: 'Choose a provider' },
    { value: 'off', label: 'Turn off' },
  ])
  if (choice === 'off') return false
  // Choosing takes a second form. Dismissing that one throws as well, so nothing is remembered and
  // the next search starts with the first question again.
  return choice === 'choose' ? ask('provider', providers) : 'random'
}
