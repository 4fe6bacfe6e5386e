import { createElement, useEffect } from 'react'
import { createRoot } from 'react-dom/client'

/** What a page with React costs before it does anything. */
function Empty() {
  useEffect(() => void window.dispatchEvent(new CustomEvent('morvalen:app-ready')), [])
  return createElement('p', null, 'Ready')
}

createRoot(document.getElementById('root')!).render(createElement(Empty))
