import type { WebSearchProvider, WebSearchResult } from '@opencode/client'
import { ApiError } from '../http/errors'
import type { AgentLocation } from '../kernel'
import { readConfigDocuments } from './config-documents'

export const searchProviders: WebSearchProvider[] = [
  { id: 'demonstration-search', name: 'Demonstration Search' },
  { id: 'lighthouse-search', name: 'Lighthouse Search (scripted)' },
]

/** What the configuration says: a provider's id, "random", false for off, null when it leaves the question open. */
export async function chosenSearch(location: AgentLocation): Promise<string | false | null> {
  const setting = (await readConfigDocuments(location)).findLast((document) => document.websearch !== undefined)?.websearch
  return setting === undefined ? null : setting === false ? false : setting.provider
}

/** Scripted results, which say so themselves: nothing is looked up anywhere. */
export function searchTheWeb(query: string, providerID: string): WebSearchResult[] {
  if (!searchProviders.some((provider) => provider.id === providerID)) {
    throw new ApiError('InvalidRequestError', `There is no search provider ${providerID}.`, { field: 'providerID' })
  }
  const words = query.trim()
  if (words === '' || /^no(thing| results)$/i.test(words)) return []
  const address = encodeURIComponent(words.toLowerCase().replace(/\s+/g, '-'))
  return [
    {
      url: `https://example.com/guides/${address}`,
      title: `A guide to ${words}`,
      content: `A scripted result of the demonstration agent for "${words}". With OpenCode connected, the text of a real page stands here.`,
      time: { published: Date.parse('2026-03-14') },
    },
    {
      url: `https://docs.example.org/${address}`,
      title: `${words}: reference`,
      content: 'Another scripted result. It has no date, as many pages have none.',
      time: {},
    },
    {
      url: `https://www.example.net/questions/42?about=${address}`,
      title: `What people ask about ${words}`,
      content:
        'The third scripted result: a little longer, so that the list shows how a text of several lines looks.\n' +
        'It even has a second paragraph.',
      time: { published: Date.parse('2025-11-02') },
    },
  ]
}
