// Runs inside every page of the agent, before the page's own scripts. It is put there as text, so it imports nothing.
// Nothing here protects the application: that is done outside.
const themeStyle = document.getElementById('mv-html-render-theme')
const post = (message) => parent.postMessage(message, '*')
const whenParsed = (work) => document.addEventListener('DOMContentLoaded', work)

if (themeStyle && parent !== window) {
  addEventListener('message', ({ source, data }) => {
    if (source === parent && data?.type === 'mv-theme' && typeof data.styleText === 'string') themeStyle.textContent = data.styleText
  })
  // WebRTC passes the content policy. A browser that forbids it ends the process of all pages for one attempt.
  delete window.RTCPeerConnection
  delete window.webkitRTCPeerConnection
  leaveFocusOutside()
  forwardLinks()
  reportSize()
  forwardKeys()
  keepPositionedElementsInView()
}

/** Many pages put the caret into a field when they load. That would take keys from someone who is writing a message. */
function leaveFocusOutside() {
  for (const owner of [window, HTMLElement.prototype, SVGElement.prototype]) {
    const { focus } = owner
    owner.focus = function (...options) {
      if (document.hasFocus()) focus.apply(this, options)
    }
  }
}

function forwardLinks() {
  const examine = (event) => {
    const href = event.target.closest?.('a[href]')?.getAttribute('href')
    if (href == null) return
    // The page has no address of its own: left alone, "#top" would lead to that of its frame.
    if (href.startsWith('#')) {
      event.preventDefault()
      location.hash = href
    } else if (/^\s*(?:https?:)?\/\//i.test(href) && URL.canParse(href, document.baseURI)) {
      event.preventDefault()
      post({ type: 'mv-open-link', url: new URL(href, document.baseURI).href })
    } else if (!/^\s*javascript:/i.test(href)) {
      // The browser would refuse it, and show its error in place of the page.
      event.preventDefault()
    }
  }
  addEventListener('click', examine, true)
  // A form has nowhere to go either.
  addEventListener('submit', (event) => event.target.method === 'dialog' || event.preventDefault())
}

function reportSize() {
  const root = document.documentElement
  let reported
  const measure = () => {
    if (document.readyState === 'loading') return
    const height = Math.ceil(root.scrollHeight > root.clientHeight ? root.scrollHeight : root.getBoundingClientRect().height)
    root.style.overflowY = height > innerHeight + 1 ? 'auto' : 'hidden'
    if (height !== reported) post({ type: 'mv-size', height })
    reported = height
  }
  const sizes = new ResizeObserver(measure)
  sizes.observe(root)
  addEventListener('resize', measure)
  addEventListener('load', measure)
  whenParsed(() => {
    if (document.body) sizes.observe(document.body)
    measure()
  })
}

function forwardKeys() {
  const examine = (event) => {
    const { key, code, metaKey, ctrlKey, shiftKey, altKey, repeat, target } = event
    const isEscape = key === 'Escape' && !(metaKey || ctrlKey || shiftKey || altKey)
    const isShortcut = (metaKey || ctrlKey) && (altKey || !/^[acvxyz]$/i.test(key))
    if (!event.isTrusted || event.isComposing || !(isEscape || isShortcut)) return
    const isField = target.isContentEditable || target.matches?.('input, textarea, select')
    if (isField && !isEscape) return
    // The page has its say first. What it stops or handles never comes back up here.
    const forward = (later) => {
      if (later !== event || event.defaultPrevented) return
      // Escape leads first out of what is half written. Sliders and the like have no text.
      const isWritten = isField && target.value !== '' && !/^(button|checkbox|color|file|image|radio|range|reset|submit)$/.test(target.type)
      if (isWritten) target.blur()
      else post({ type: 'mv-key', key, code, metaKey, ctrlKey, shiftKey, altKey, repeat })
    }
    addEventListener('keydown', forward, { once: true })
    setTimeout(() => removeEventListener('keydown', forward))
  }
  addEventListener('keydown', examine, true)
}

/** Tooltips are written for a window and would be cut by the frame. */
function keepPositionedElementsInView() {
  const shifts = new WeakMap()
  let candidates = null
  let frame = 0

  const isClipped = ({ parentElement: above }) =>
    Boolean(above) && above !== document.body && (getComputedStyle(above).overflow !== 'visible' || isClipped(above))
  const isFree = (element) => /^(?:absolute|fixed)$/.test(getComputedStyle(element).position) && !isClipped(element)

  function shift(element) {
    const box = element.getBoundingClientRect()
    if (box.width === 0 || box.height === 0) return
    const [beforeX, beforeY] = shifts.get(element) ?? [0, 0]
    const [left, top, view] = [box.left - beforeX, box.top - beforeY, document.documentElement.clientWidth]
    const fits = left < view && left + box.width > 0 && box.width <= view
    const x = fits ? Math.round(Math.max(-left, Math.min(0, view - left - box.width))) : 0
    const y = top < 0 && top + box.height > 0 ? Math.round(-top) : 0
    if (x === beforeX && y === beforeY) return
    shifts.set(element, [x, y])
    element.style.translate = x || y ? `${x}px ${y}px` : ''
  }

  const request = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      if (!document.body || document.readyState === 'loading') return
      candidates ??= [...document.body.querySelectorAll('*')].slice(0, 5000).filter(isFree)
      candidates.forEach(shift)
    })
  }
  new MutationObserver((changes) => {
    if (changes.some(({ attributeName }) => attributeName !== 'style')) candidates = null
    request()
  }).observe(document, { subtree: true, childList: true, attributeFilter: ['style', 'class'] })
  for (const type of ['mouseover', 'click', 'touchstart', 'scroll', 'resize']) {
    addEventListener(type, request, { capture: true, passive: true })
  }
  whenParsed(request)
}
