// What only a session needs, with the readers of Markdown and of tools behind it. The window fetches them ahead.

export const loadTranscript = () => import('./transcript/view/session-transcript').then((module) => module.SessionTranscript)

export const loadFloatingPanels = () => import('./composer/floating-panels').then((module) => module.FloatingPanels)
