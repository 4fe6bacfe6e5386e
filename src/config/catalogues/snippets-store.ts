import { create } from 'zustand'
import type { SnippetAnswer } from '../../contract/config'
import { type Catalogue, type CatalogueLists, createCatalogue } from './catalogue-store'
import { resolveConfigDirectory } from '../config-directory'
import { ConfigRequestError, requestConfig, requestConfigList } from '../config-requests'

/** A text that "#name" stands for in a prompt; `aliases` are other names. */
export type Snippet = SnippetAnswer

export type SnippetDraft = { name: string; scope: Snippet['scope'] } & Partial<Pick<Snippet, 'description' | 'aliases' | 'content'>>
/** A blank description takes it away. */
export type SnippetPatch = Partial<Pick<Snippet, 'content' | 'aliases' | 'description'>>

export type SnippetsState = {
  snippetsByDirectory: CatalogueLists<Snippet>
  /** Those of the active project. */
  snippets: readonly Snippet[]
  isLoading: boolean
  selectedSnippetName: string | null
  snippetDraft: SnippetDraft | null
  setSelectedSnippet(name: string | null): void
  setSnippetDraft(draft: SnippetDraft | null): void
  /** Also by an alias. */
  getSnippetByName(name: string): Snippet | undefined

  // None of these fails: the answer tells whether it worked.
  loadSnippets(): Promise<boolean>
  createSnippet(name: string, content: string, fields?: Partial<Pick<Snippet, 'aliases' | 'description' | 'scope'>>): Promise<boolean>
  updateSnippet(name: string, patch: SnippetPatch): Promise<boolean>
  deleteSnippet(name: string): Promise<boolean>
  /** Puts the snippets in the place of their names. Fails with a text for the user. */
  expandText(text: string): Promise<string>
}

export const useSnippetsStore = create<SnippetsState>()((set, get) => ({
  snippetsByDirectory: {},
  snippets: [],
  isLoading: false,
  selectedSnippetName: null,
  snippetDraft: null,
  setSelectedSnippet: (selectedSnippetName) => set({ selectedSnippetName }),
  setSnippetDraft: (snippetDraft) => set({ snippetDraft }),
  getSnippetByName: (name) => {
    const { snippets } = get()
    return snippets.find((snippet) => snippet.name === name) ?? snippets.find(({ aliases }) => aliases.includes(name))
  },

  loadSnippets: () => catalogue.load(),

  async createSnippet(name, content, { aliases, description, scope = 'global' } = {}) {
    try {
      const body = { content, aliases, description, scope }
      await catalogue.write(undefined, { method: 'POST', path: snippetPath(name), body, failure: 'Failed to create snippet' })
      return true
    } catch (error) {
      const isTaken = error instanceof ConfigRequestError && error.status === 409
      if (isTaken && get().snippets.some((snippet) => snippet.name === name)) {
        return get().updateSnippet(name, { content, aliases, description })
      }
      console.error('[SnippetsStore] Failed to create:', error)
      // Nobody here has seen the other text yet: it must not be replaced unseen.
      if (isTaken) await catalogue.load(undefined, { force: true })
      return false
    }
  },

  async updateSnippet(name, { content, aliases, description }) {
    const directory = resolveConfigDirectory()
    try {
      if (content !== undefined) await catalogue.assertUnchanged(name, directory)
      const body = { content, aliases, description }
      await catalogue.write(directory, { method: 'PATCH', path: snippetPath(name), body, failure: 'Failed to update snippet' })
      return true
    } catch (error) {
      console.error('[SnippetsStore] Failed to update:', error)
      return false
    }
  },

  async deleteSnippet(name) {
    try {
      await catalogue.write(undefined, { method: 'DELETE', path: snippetPath(name), failure: 'Failed to delete snippet' })
      if (get().selectedSnippetName === name) set({ selectedSnippetName: null })
      return true
    } catch (error) {
      console.error('[SnippetsStore] Failed to delete:', error)
      return false
    }
  },

  async expandText(text) {
    const references = [...text.matchAll(/#([\p{L}\p{N}_-]+)/gu)].map(([, name = '']) => name)
    if (references.length === 0) return text
    const names = catalogue.select(get()).flatMap(({ name, aliases }) => [name, ...aliases])
    // A reference may end before its word does, so this only tells which texts surely have none.
    const mayRefer = references.some((reference) => names.some((name) => reference.startsWith(name)))
    if (catalogue.isFresh() && !mayRefer) return text
    const request = { method: 'POST', directory: resolveConfigDirectory(), body: { text }, failure: 'Failed to expand snippets' }
    const answer = await requestConfig('/api/config/snippets/expand', request)
    return (answer as { text?: string } | null)?.text ?? text
  },
}))

function snippetPath(name: string): string {
  return `/api/config/snippets/${encodeURIComponent(name)}`
}

const catalogue: Catalogue<Snippet, 'snippetsByDirectory'> = createCatalogue<Snippet, 'snippetsByDirectory', 'snippets'>({
  store: useSnippetsStore,
  byDirectory: 'snippetsByDirectory',
  current: 'snippets',
  async read(directory, signal) {
    const request = { directory, signal, failure: 'Failed to load snippets' }
    return { entries: await requestConfigList('/api/config/snippets', request) }
  },
  loadFailure: '[SnippetsStore] Failed to load:',
  resetPlace: 'middle-caches',
})
