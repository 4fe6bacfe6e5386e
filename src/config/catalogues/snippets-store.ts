import { create } from 'zustand'
import type { SnippetAnswer } from '../../contract/config'
import { type Catalogue, type CatalogueLists, createCatalogue } from './catalogue-store'
import type { ForProject } from './for-project'
import { directoryOrDefault } from '../default-directory'
import { requestConfig, requestConfigList } from '../config-requests'

/** A text that "#name" stands for in a prompt; `aliases` are other names. */
export type Snippet = SnippetAnswer

export type SnippetDraft = { name: string; scope: Snippet['scope'] } & ForProject &
  Partial<Pick<Snippet, 'description' | 'aliases' | 'content'>>
/** A blank description takes it away. */
export type SnippetPatch = Partial<Pick<Snippet, 'content' | 'aliases' | 'description'>>

/** A folder that is left out: the one of the active project. Null: only the user's own snippets. */
type Directory = string | null
/** `scope` tells the user's snippet from the project's of the same name. */
type SnippetPlace = { scope?: Snippet['scope']; directory?: Directory }

export type SnippetsState = {
  snippetsByDirectory: CatalogueLists<Snippet>
  /** The snippets of the active project. */
  snippets: readonly Snippet[]
  isLoading: boolean
  selectedSnippetName: string | null
  /** Which of two with this name. */
  selectedSnippetScope: Snippet['scope'] | null
  snippetDraft: SnippetDraft | null
  setSelectedSnippet(name: string | null, scope?: Snippet['scope']): void
  setSnippetDraft(draft: SnippetDraft | null): void

  /** Answers whether the list is current. */
  loadSnippets(directory?: Directory): Promise<boolean>

  // The calls below fail with a text for the user.
  createSnippet(
    name: string,
    content: string,
    fields?: Partial<Pick<Snippet, 'aliases' | 'description' | 'scope'>>,
    directory?: Directory,
  ): Promise<void>
  updateSnippet(name: string, patch: SnippetPatch, place?: SnippetPlace): Promise<void>
  deleteSnippet(name: string, place?: SnippetPlace): Promise<void>
  /** Puts the snippets in the place of their names. */
  expandText(text: string, directory?: Directory): Promise<string>
}

export const useSnippetsStore = create<SnippetsState>()((set, get) => ({
  snippetsByDirectory: {},
  snippets: [],
  isLoading: false,
  selectedSnippetName: null,
  selectedSnippetScope: null,
  snippetDraft: null,
  setSelectedSnippet: (selectedSnippetName, scope) => set({ selectedSnippetName, selectedSnippetScope: scope ?? null }),
  setSnippetDraft: (snippetDraft) => set({ snippetDraft }),

  loadSnippets: (directory) => catalogue.load(directory),

  async createSnippet(name, content, { aliases, description, scope = 'global' } = {}, directory) {
    const body = { content, aliases, description, scope }
    await catalogue.write(directory, { method: 'POST', path: snippetPath(name), body })
  },

  async updateSnippet(name, { content, aliases, description }, { scope, directory: given } = {}) {
    const directory = directoryOrDefault(given)
    if (content !== undefined) {
      await catalogue.assertUnchanged(name, directory, (snippet) => snippet.name === name && (!scope || snippet.scope === scope))
    }
    const body = { content, aliases, description }
    await catalogue.write(directory, { method: 'PATCH', path: snippetPath(name), query: { scope }, body })
  },

  async deleteSnippet(name, { scope, directory } = {}) {
    await catalogue.write(directory, { method: 'DELETE', path: snippetPath(name), query: { scope } })
  },

  async expandText(text, directory) {
    const references = [...text.matchAll(/#([\p{L}\p{N}_-]+)/gu)].map(([, name = '']) => name)
    if (references.length === 0) return text
    const names = catalogue.select(get(), directory).flatMap(({ name, aliases }) => [name, ...aliases])
    // A reference may end before its word does, so this only tells which texts surely have none.
    const mayRefer = references.some((reference) => names.some((name) => reference.startsWith(name)))
    if (catalogue.isFresh(directory) && !mayRefer) return text
    const answer = await requestConfig('/api/config/snippets/expand', {
      method: 'POST',
      directory: directoryOrDefault(directory),
      body: { text },
    })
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
    return { entries: await requestConfigList('/api/config/snippets', { directory, signal }) }
  },
  loadFailure: '[SnippetsStore] Failed to load:',
})

export const { select: selectSnippetsForDirectory } = catalogue
