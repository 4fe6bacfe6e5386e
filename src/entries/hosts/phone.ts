import { writeHostGlobal } from '../../runtime/host-globals'
import { applePlugins, phonePlugins, pushKey } from './phone/plugins'
import { answerHostCall, type HostControls, hostControls, onHostEvent, sendHostEvent } from './test-controls'

// Stands in for the phone shell: puts its plugins on the window. Calls are noted as "App.getState". `?platform=ios` makes it an
// iPhone; the scanner, links and the back button are the test's to play.

export type PhoneControls = HostControls

export function installHost(): void {
  const platform = new URLSearchParams(location.search).get('platform') === 'ios' ? 'ios' : 'android'
  const plugins = { ...phonePlugins, ...(platform === 'ios' && applePlugins) }
  writeHostGlobal('Capacitor', {
    isNativePlatform: () => true,
    getPlatform: () => platform,
    Plugins: Object.fromEntries(Object.entries(plugins).map(([name, methods]) => [name, toPlugin(name, methods, platform)])),
  })
  writeHostGlobal('__MORVALEN_HARDWARE_KEYBOARD__', false)
  writeHostGlobal('__MORVALEN_PUSH_KEY__', pushKey)
  if (platform === 'ios') writeHostGlobal('__MORVALEN_APNS_ENV__', 'development')
  Object.assign(window, { __morvalenHost: hostControls satisfies PhoneControls })
  playKeyboard()
}

/** The shell has a function for every name, and refuses on the call. */
function toPlugin(plugin: string, methods: Record<string, (options: unknown) => unknown>, platform: string): object {
  const addListener = async (event: string, handler: (payload: unknown) => void) => {
    const remove = onHostEvent(event, handler)
    return { remove: async () => remove() }
  }
  return new Proxy(
    {},
    {
      get(_, name) {
        // Awaiting a plugin asks for this one.
        if (typeof name !== 'string' || name === 'then') return undefined
        if (name === 'addListener') return addListener
        const run = methods[name]
        return (options: unknown) =>
          answerHostCall(`${plugin}.${name}`, options, () => {
            if (!run) throw new Error(`"${plugin}.${name}()" is not implemented on ${platform}`)
            return run(options)
          })
      },
    },
  )
}

const keyboardHeight = 300

/** The keyboard comes with a field that is written in. */
function playKeyboard(): void {
  const isField = (target: EventTarget | null) =>
    target instanceof HTMLElement && (target.isContentEditable || target.matches('input:not([type=checkbox], [type=radio]), textarea'))
  document.addEventListener('focusin', ({ target, relatedTarget }) => {
    if (!isField(target) || isField(relatedTarget)) return
    for (const event of ['keyboardWillShow', 'keyboardDidShow']) sendHostEvent(event, { keyboardHeight })
  })
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!isField(target) || isField(relatedTarget)) return
    for (const event of ['keyboardWillHide', 'keyboardDidHide']) sendHostEvent(event)
  })
}
