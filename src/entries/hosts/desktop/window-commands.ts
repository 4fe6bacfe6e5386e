/*
 * Answers the commands for the window, the small chat windows, notifications and the tray. The
 * window's state is two flags in this module, changed by the commands and read back by others.
 * Small windows are opened with their session or draft in the address, and they reach back to the
 * main one through `window.opener`. Changes and clicks that the application should hear of go out
 * as host events.
 */
import { z } from 'zod'
import { sendHostEvent } from '../test-controls'
import { command, type Commands, headersSchema, nothing } from './command'
import { openHostWindow } from './windows'

// The window itself, small chat windows, notifications and the tray.

let maximized = false
/**
 * Both flags live as long as the page: after a reload they are false again.
 */
let pinned = false

/**
 * Shared by the two commands that open a small chat window, which pass all of it on but the
 * `runtimeKey`.
 */
const endpointFields = {
  runtimeKey: z.string(),
  apiBaseUrl: z.string(),
  clientToken: z.string().optional(),
  requestHeaders: headersSchema.optional(),
  relayHostId: z.string().optional(),
}

/**
 * Objects in here are strict, so a field that is not named makes the update fail instead of being
 * dropped.
 */
const trayFields = {
  sessions: z.array(
    z.strictObject({
      id: z.string(),
      title: z.string(),
      status: z.enum(['busy', 'retry', 'idle']),
      branch: z.string().nullable(),
      unseen: z.int(),
      hasError: z.boolean(),
      directory: z.string(),
      subtitle: z.string(),
    }),
  ),
  approvals: z.array(
    z.strictObject({
      kind: z.enum(['permission', 'form']),
      id: z.string(),
      sessionId: z.string(),
      sessionTitle: z.string(),
      label: z.string(),
      directory: z.string(),
      canSave: z.boolean(),
    }),
  ),
  instanceName: z.string(),
  usage: z.strictObject({
    mode: z.enum(['usage', 'remaining']),
    groups: z.array(
      z.strictObject({
        provider: z.string(),
        rows: z.array(z.strictObject({ label: z.string(), value: z.string() })),
        status: z.string().nullable(),
      }),
    ),
  }),
  dockBadgeCount: z.int(),
}

/**
 * Strict as well: a misspelt field of a notice is refused.
 */
const noticeSchema = z.strictObject({
  title: z.string().optional(),
  body: z.string().optional(),
  tag: z.string().optional(),
  kind: z.string().optional(),
  sessionId: z.string().optional(),
  directory: z.string().optional(),
  runtimeKey: z.string().optional(),
  requireHidden: z.boolean().optional(),
  showWhenFocused: z.boolean().optional(),
})

export const windowCommands: Commands = {
  desktop_get_current_window_state: command({}, () => ({ maximized })),
  desktop_toggle_current_window_maximized: command({}, () => {
    // The new state goes out twice, as an event for whoever listens and as the answer for the
    // caller.
    maximized = !maximized
    sendHostEvent('morvalen:window-maximized-changed', { maximized })
    return { maximized }
  }),
  desktop_minimize_current_window: command({}, nothing),
  desktop_close_current_window: command({}, () => {
    // Browsers let a script close windows that a script has opened; on others this usually does
    // nothing.
    window.close()
    return null
  }),
  desktop_start_window_drag: command({}, nothing),
  desktop_set_window_title: command({ title: z.string() }, nothing),
  desktop_get_window_pinned: command({}, () => ({ pinned })),
  desktop_set_window_pinned: command({ pinned: z.boolean() }, (asked) => {
    pinned = asked.pinned
    return { pinned }
  }),
  // A small window was opened by the main one, which then shows what was asked for.
  desktop_focus_main_window(args) {
    // Either of two shapes is taken, a session or a draft, and a mixture fails because both are
    // strict. So `mode` alone can tell them apart below.
    const target = z
      .union([
        z.strictObject({ sessionId: z.string(), directory: z.string(), runtimeKey: z.string() }),
        z.strictObject({ mode: z.literal('draft'), directory: z.string(), projectId: z.string().nullable(), runtimeKey: z.string() }),
      ])
      .parse(args)
    // A window that was opened directly has no opener, and the main one may have been closed
    // since. Both give `focused: false` and no error.
    const main = window.opener as Window | null
    if (!main || main.closed) return { focused: false }
    const event = 'mode' in target ? 'morvalen:open-draft-session' : 'morvalen:open-session'
    // The listeners in the main window run within this call, so it has been told what to show
    // before it comes to the front.
    main.dispatchEvent(new CustomEvent(event, { detail: target }))
    main.focus()
    return { focused: true }
  },
  desktop_open_session_mini_chat_window: command(
    { sessionId: z.string(), directory: z.string(), ...endpointFields },
    ({ sessionId, directory, runtimeKey: _, ...endpoint }) => {
      // `runtimeKey` is taken out, so that `endpoint` holds just the address, token, headers and
      // relay. `URLSearchParams` escapes the directory, in which `&` or spaces may occur.
      openHostWindow(`/mini-chat.html?${new URLSearchParams({ mode: 'session', sessionId, directory })}`, endpoint)
      return null
    },
  ),
  desktop_open_draft_mini_chat_window: command(
    { directory: z.string(), projectId: z.string().nullable(), ...endpointFields },
    ({ directory, projectId, runtimeKey: _, ...endpoint }) => {
      // A null `projectId` is left out, because `URLSearchParams` would write it as the text
      // `null`.
      openHostWindow(`/mini-chat.html?${new URLSearchParams({ mode: 'draft', directory, ...(projectId && { projectId }) })}`, endpoint)
      return null
    },
  ),
  desktop_set_close_tab_target: command({ active: z.boolean() }, nothing),
  desktop_show_app_menu: command({ x: z.number(), y: z.number(), locale: z.string() }, nothing),
  desktop_set_locale: command({ locale: z.string() }, nothing),
  desktop_set_theme: command(
    {
      themeMode: z.string(),
      variant: z.string(),
      splashBgLight: z.string(),
      splashFgLight: z.string(),
      splashBgDark: z.string(),
      splashFgDark: z.string(),
    },
    nothing,
  ),
  desktop_notify: command({ payload: noticeSchema }, ({ payload: { title = 'Morvalen', body, tag, ...target } }) => {
    // The browser shows this only if the user has allowed notifications. One with the same `tag`
    // replaces the one before it.
    const notification = new Notification(title, { body, tag })
    // `target` is what remains of the notice without title, body and tag, such as `sessionId` and
    // `directory`, so a click can lead to the session it was about.
    notification.addEventListener('click', () => sendHostEvent('morvalen:open-session', target))
    return null
  }),
  desktop_tray_update: command(trayFields, nothing),
}
