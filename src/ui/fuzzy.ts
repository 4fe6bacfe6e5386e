import Fuse from 'fuse.js'
import { foldText } from '../lib/fold-text'
import { pathBaseName } from '../lib/paths'

type Ranked<Item> = { item: Item; score: number }

function searchFuzzily(texts: string[], query: string, threshold: number): { index: number; score: number }[] {
  const matcher = new Fuse(texts, { threshold, distance: 100, ignoreLocation: true, includeScore: true, minMatchCharLength: 2 })
  return matcher.search(query).map(({ refIndex, score = 1 }) => ({ index: refIndex, score }))
}

type FuzzyRankOptions = { limit?: number; threshold?: number; noFuzzy?: boolean }

/** Ranks items by one text, the lowest score first: what begins with the query, what holds it, what resembles it. */
export function fuzzyRank<Item>(
  items: readonly Item[],
  query: string,
  textOf: (item: Item) => string,
  { limit = items.length, threshold = 0.3, noFuzzy = false }: FuzzyRankOptions = {},
): Ranked<Item>[] {
  if (!query) return items.map((item) => ({ item, score: 0 }))
  const wanted = foldText(query)
  const ranked: Ranked<Item>[] = []
  const candidates: { item: Item; text: string }[] = []
  for (const item of items) {
    const text = foldText(textOf(item))
    const index = text.indexOf(wanted)
    if (index >= 0 && text) ranked.push({ item, score: index === 0 ? -1 : index / 1000 })
    else if (text && !noFuzzy) candidates.push({ item, text })
  }
  for (const { index, score } of searchFuzzily(
    candidates.map(({ text }) => text),
    wanted,
    threshold,
  )) {
    const candidate = candidates[index]
    if (candidate) ranked.push({ item: candidate.item, score })
  }
  return ranked.sort((one, other) => one.score - other.score).slice(0, limit)
}

/** Ranks paths, those first whose last name is or begins with the query: that is what people type of a file. */
export function fuzzyRankPaths<Item>(items: readonly Item[], query: string, pathOf: (item: Item) => string, limit: number): Item[] {
  const wanted = foldText(query)
  return fuzzyRank(items, query, pathOf, { threshold: 0.4 })
    .map(({ item }) => ({ item, distance: distanceOfName(foldText(pathBaseName(pathOf(item))), wanted) }))
    .sort((one, other) => one.distance - other.distance)
    .slice(0, limit)
    .map(({ item }) => item)
}

function distanceOfName(name: string, wanted: string): number {
  if (name === wanted || name.startsWith(`${wanted}.`)) return 0
  if (name.startsWith(wanted)) return 1
  return name.includes(wanted) ? 2 : 3
}

/** Whether the text has every word of the query, and does not merely resemble it. */
export function holdsWords(text: string, query: string): boolean {
  return scoreTokens(wordsOf(query), [foldText(text)]) !== null
}

const wordsOf = (query: string) => foldText(query).split(/\s+/).filter(Boolean)

/** The items that hold every word of the query in one of their texts, best first; ties keep their order. */
export function fuzzyFilter<Item>(items: readonly Item[], query: string, textsOf: (item: Item) => string[]): Item[] {
  const tokens = wordsOf(query)
  const [token] = tokens
  if (token === undefined) return [...items]

  const matches: (Ranked<Item> & { position: number })[] = []
  const candidates: { item: Item; position: number; text: string }[] = []
  items.forEach((item, position) => {
    const texts = textsOf(item).map(foldText)
    const score = scoreTokens(tokens, texts)
    if (score === null) candidates.push({ item, position, text: texts.join(' ') })
    else matches.push({ item, position, score })
  })
  // Several words, or one or two letters, would resemble almost anything.
  if (tokens.length === 1 && token.length >= 3) {
    for (const { index, score } of searchFuzzily(
      candidates.map(({ text }) => text),
      token,
      0.35,
    )) {
      const candidate = candidates[index]
      if (candidate) matches.push({ ...candidate, score: 1 + score })
    }
  }
  return matches.sort((one, other) => one.score - other.score || one.position - other.position).map(({ item }) => item)
}

/** Whether `fuzzyFilter` would keep an item with these texts. */
export function matchesFuzzyQuery(texts: string[], query: string): boolean {
  return fuzzyFilter([texts], query, (own) => own).length > 0
}

function scoreTokens(tokens: string[], texts: string[]): number | null {
  let sum = 0
  for (const token of tokens) {
    const score = Math.min(...texts.map((text) => scoreToken(token, text)))
    if (score === Infinity) return null
    sum += score
  }
  return sum
}

function scoreToken(token: string, text: string): number {
  const index = text.indexOf(token)
  if (index < 0) return Infinity
  if (index === 0) return text.length === token.length ? 0 : 0.05
  const beginsWord = /[^\p{L}\p{N}]/u.test(text.charAt(index - 1))
  return beginsWord ? 0.1 : 0.2
}
