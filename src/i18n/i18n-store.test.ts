/*
 * Tests how the store loads, shows and remembers a language. Its state lives at module level, so
 * `openWindow` resets the modules and imports them afresh, with mocked dictionaries and a map for
 * storage. A test steers the German import through the promise it passes, which may resolve late,
 * reject, or bring only the first texts.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'

const arabic = { 'dialog.common.actions.close': 'إغلاق', 'chat.appLink.confirm.description': 'روابط {scheme}' }

/** A window of its own: the store and the dictionaries it has fetched live as long as their window. */
async function openWindow({ stored, german = () => Promise.resolve({}) }: { stored?: string; german?: () => Promise<object> } = {}) {
  vi.resetModules()
  vi.doMock('./ar', () => ({ dict: arabic, loadRest: undefined }))
  vi.doMock('./de', german)
  const values = new Map(stored === undefined ? [] : [['morvalen.i18n.v1', stored]])
  const storage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => values.set(key, value),
  }
  vi.doMock('../runtime/storage', () => ({ getLocalStorage: () => storage }))
  // Imported only now: the store begins to load while its module runs, so the mocks and the stored
  // value have to be in place before.
  const { useI18nStore, initialTexts, fetchOtherTexts } = await import('./i18n-store')
  const { translate } = await import('./translate')
  return { store: useI18nStore, initialTexts, fetchOtherTexts, values, translate }
}

beforeEach(() => void vi.restoreAllMocks())

test('a window begins in the stored language, and in English when that can’t be read', async () => {
  const { store, initialTexts, translate } = await openWindow({ stored: '{"locale":"ar"}' })
  await initialTexts
  expect(translate(store.getState().dictionary, 'dialog.common.actions.close')).toBe('إغلاق')

  // Text that is no JSON, an object without `locale` and a locale that is no string all count as
  // nothing stored, so the host's language decides.
  for (const stored of ['not json', '[]', '{"locale":5}']) {
    expect((await openWindow({ stored })).store.getState().locale).toBe('en')
  }
})

test('what a language lacks shows in English, parameters filled in', async () => {
  const { translate } = await openWindow()
  expect(translate({}, 'chat.appLink.confirm.description', { scheme: 'editor://' })).toContain('editor://')
  // In a plain replacement string `$&` would insert the matched text; a value has to arrive as it
  // was given.
  expect(translate(arabic, 'chat.appLink.confirm.description', { scheme: '$&' })).toBe('روابط \u2068$&\u2069')
  // The cast gets an unknown key past the types. With no text in either language, the key itself
  // comes back.
  expect(translate({}, 'common.nowhere' as 'common.language.english')).toBe('common.nowhere')
})

test('texts that arrive after another language was chosen are not shown', async () => {
  // Holds the resolver of the German import, so that the test decides when the texts arrive.
  let arrive = (_: object) => {}
  const { store, values } = await openWindow({ german: () => new Promise((resolve) => (arrive = resolve)) })
  const before = store.getState().dictionary
  store.getState().setLocale('de')
  // The choice counts at once, while the earlier texts stay on screen until the new ones are here.
  expect(store.getState()).toMatchObject({ locale: 'de', loadingLocale: 'de', dictionary: before })
  store.getState().setLocale('ar')
  await vi.waitFor(() => expect(store.getState().dictionary).toBe(arabic))
  arrive({ dict: { 'dialog.common.actions.close': 'Schließen' }, loadRest: undefined })
  // Gives the late answer time to run through. `showLocale` drops it, because the store no longer
  // says `de`.
  await pause(20)
  expect(store.getState()).toMatchObject({ locale: 'ar', loadingLocale: null, dictionary: arabic })
  expect(values.get('morvalen.i18n.v1')).toBe('{"locale":"ar"}')
})

test('the first screen doesn’t wait for the texts of what comes later', async () => {
  const first = { 'dialog.common.actions.close': 'Schließen' }
  const rest = { 'common.open': 'Öffnen' }
  // The first fetch of the rest fails and later ones succeed, which shows that a failure is not
  // remembered.
  const loadRest = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue({ dict: rest })
  const german = () => Promise.resolve({ dict: first, loadRest })
  const { store, initialTexts, fetchOtherTexts } = await openWindow({ stored: '{"locale":"de"}', german })
  await initialTexts
  // No call yet: fetching the rest has to wait until somebody asks for it.
  expect([store.getState().dictionary, loadRest.mock.calls.length]).toEqual([first, 0])
  await fetchOtherTexts()
  // The failed fetch neither throws nor takes away the texts already shown.
  expect(store.getState().dictionary).toEqual(first)
  await fetchOtherTexts()
  expect(store.getState().dictionary).toEqual({ ...first, ...rest })

  const other = await openWindow({ german })
  // A language chosen later goes through `loadLocaleDictionary`, which brings both parts before
  // anything changes on screen.
  other.store.getState().setLocale('de')
  await vi.waitFor(() => expect(other.store.getState().dictionary).toEqual({ ...first, ...rest }))
})

test('a language that can’t be fetched stays chosen and shows English', async () => {
  // Keeps the expected error out of the output and records it for the last check.
  const report = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { store, translate } = await openWindow({ german: () => Promise.reject(new Error('offline')) })
  store.getState().setLocale('de')
  // Loading ends after a failure, too; otherwise the store would wait forever with the old texts.
  await vi.waitFor(() => expect(store.getState().loadingLocale).toBeNull())
  expect(store.getState().locale).toBe('de')
  expect(translate(store.getState().dictionary, 'dialog.common.actions.close')).toBe('Close')
  expect(report).toHaveBeenCalledWith('[i18n] failed to load locale de', expect.anything())
})
