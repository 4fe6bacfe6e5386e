import { useSyncExternalStore } from 'react'
import { isRecord } from '../lib/is-record'
import { readHostGlobal, readHostText } from './host-globals'
import { followMediaQueries } from './media-queries'

// ---- which program shows this page

export function isDesktopShell(): boolean {
  return isRecord(readHostGlobal('__MORVALEN_DESKTOP__'))
}

export const miniChatPath = '/mini-chat.html'

/** A small window of the desktop shell, which shows one chat. */
export function isMiniChatWindow(): boolean {
  return typeof location !== 'undefined' && location.pathname.endsWith(miniChatPath)
}

/** Whether agents can work in the pages that this window shows. Elsewhere pages can only be looked at. */
export function canDriveBrowser(): boolean {
  return isDesktopShell() && !isMiniChatWindow()
}

export function isVSCodeWebView(): boolean {
  return isRecord(readHostGlobal('__VSCODE_CONFIG__'))
}

export function isPhoneShell(): boolean {
  const capacitor = readHostGlobal('Capacitor')
  return isRecord(capacitor) && typeof capacitor.isNativePlatform === 'function' && capacitor.isNativePlatform() === true
}

/** A plain browser, or the web application installed from one. */
export function isWebRuntime(): boolean {
  return !isDesktopShell() && !isVSCodeWebView() && !isPhoneShell()
}

/** A phone or tablet in a case with keys, or one that lies beside a keyboard. The phone shell says so, and says when that changes. */
export function hasHardwareKeyboard(): boolean {
  return readHostGlobal('__MORVALEN_HARDWARE_KEYBOARD__') === true
}

/** A keyboard on the screen leaves less of it, and the bars around the page take less than the rest. */
const shareBesideKeyboard = 0.7

/**
 * Whether a key of such a keyboard was pressed. No browser says so, but one that lies on the screen covers a good part of it, and on
 * Android its keys have no code.
 */
export function isHardwareKey({ code }: Pick<KeyboardEvent, 'code'>): boolean {
  if (isPhoneShell()) return hasHardwareKeyboard()
  const { height, scale } = window.visualViewport ?? { height: 0, scale: 1 }
  return code !== '' && height * scale > window.screen.height * shareBesideKeyboard
}

// ---- operating system

/** Safari, and every browser on an iPhone. No other engine knows the property. */
export const isWebKit = globalThis.CSS?.supports?.('-webkit-nbsp-mode', 'space') ?? false

export function operatingSystem(): string {
  const named = readHostText('__MORVALEN_PLATFORM__')
  if (named) return named
  const agent = typeof navigator === 'undefined' ? '' : navigator.userAgent.toLowerCase()
  if (agent.includes('android')) return 'android'
  if (/iphone|ipad|ipod/.test(agent)) return 'ios'
  if (agent.includes('windows')) return 'win32'
  // iPads call themselves Macs, and no Mac has a touch screen.
  if (agent.includes('mac os')) return navigator.maxTouchPoints > 1 ? 'ios' : 'darwin'
  return agent.includes('linux') ? 'linux' : 'unknown'
}

// ---- processor

export type Architecture = 'arm64' | 'x64' | 'unknown'

export function normalizeArch(): Architecture {
  const named = archOfHost('__MORVALEN_DESKTOP_SHELL__') ?? archOfHost('__VSCODE_CONFIG__')
  if (named) return named
  const browser = typeof navigator === 'undefined' ? undefined : (navigator as Navigator & { userAgentData?: unknown })
  const reported = isRecord(browser?.userAgentData) ? String(browser.userAgentData.architecture ?? '').toLowerCase() : ''
  if (['arm', 'arm64', 'aarch64'].includes(reported)) return 'arm64'
  if (['x86', 'x64', 'amd64'].includes(reported)) return 'x64'
  const agent = browser?.userAgent.toLowerCase() ?? ''
  if (/aarch64|arm64|armv/.test(agent)) return 'arm64'
  return /x86_64|x64|amd64|win64/.test(agent) ? 'x64' : 'unknown'
}

function archOfHost(name: '__MORVALEN_DESKTOP_SHELL__' | '__VSCODE_CONFIG__'): Architecture | null {
  const host = readHostGlobal(name)
  const arch = isRecord(host) && typeof host.arch === 'string' ? host.arch.toLowerCase() : ''
  if (arch === 'arm64' || arch === 'aarch64') return 'arm64'
  return ['x64', 'amd64', 'x86_64'].includes(arch) ? 'x64' : null
}

// ---- device class

export type Breakpoint = 'xs' | 'sm' | 'md' | 'lg' | 'xl'

export type DeviceInfo = {
  isMobile: boolean
  isTablet: boolean
  isDesktop: boolean
  deviceType: 'mobile' | 'tablet' | 'desktop'
  /** Inner width of the window in CSS pixels. */
  screenWidth: number
  breakpoint: Breakpoint
  hasTouchInput: boolean
  hasTouchOnlyPointer: boolean
  /** Whoever sets sizes in a script agrees with the style sheets, which make buttons larger only for this. */
  hasCoarsePointer: boolean
}

const breakpoints: Record<Breakpoint, number> = { xs: 0, sm: 640, md: 768, lg: 1024, xl: 1280 }

/** In pixels. */
const leastTabletHeight = 600

export type DeviceFacts = {
  width: number
  height: number
  coarsePointer: boolean
  noHover: boolean
  touchPoints: number
  /** A desktop window or an editor: never a phone, however narrow. */
  isDesktopHost: boolean
  isMobileSurface: boolean
}

export function classifyDevice(facts: DeviceFacts): DeviceInfo {
  const { width, touchPoints, isDesktopHost } = facts
  const hasTouchOnlyPointer = facts.coarsePointer || facts.noHover
  const hasTouchInput = hasTouchOnlyPointer || (!isDesktopHost && touchPoints > 0)
  // Touch laptops report up to ten points too, but they have a mouse; large tablets have none.
  const isExplicitTablet = touchPoints >= 5 && hasTouchOnlyPointer
  const isPhoneWidth = width <= breakpoints.md
  const isTabletWidth = !isPhoneWidth && width <= breakpoints.lg

  // A phone on its side is wide enough, but not high enough.
  const isTabletSize = width >= breakpoints.md && facts.height >= leastTabletHeight

  const deviceType = isDesktopHost
    ? 'desktop'
    : facts.isMobileSurface && hasTouchInput
      ? isTabletSize
        ? 'tablet'
        : 'mobile'
      : facts.isMobileSurface || (hasTouchInput && isPhoneWidth)
        ? 'mobile'
        : hasTouchInput && (isTabletWidth || isExplicitTablet)
          ? 'tablet'
          : 'desktop'
  const reached = (Object.keys(breakpoints) as Breakpoint[]).filter((name) => width >= breakpoints[name])
  return {
    isMobile: deviceType === 'mobile',
    isTablet: deviceType === 'tablet',
    isDesktop: deviceType === 'desktop',
    deviceType,
    screenWidth: width,
    breakpoint: reached.at(-1) ?? 'xs',
    hasTouchInput,
    hasTouchOnlyPointer,
    hasCoarsePointer: facts.coarsePointer,
  }
}

/** Reads the device as it is now and puts its class on the document, where style sheets find it. */
export function detectDevice(): DeviceInfo {
  const isDesktopHost = isDesktopShell() || isVSCodeWebView()
  const device = classifyDevice({
    width: window.innerWidth,
    // A keyboard on the screen makes the window lower, and a tablet stays one.
    height: Math.max(window.innerHeight, Math.min(window.screen.width, window.screen.height)),
    coarsePointer: matchMedia('(pointer: coarse)').matches,
    noHover: matchMedia('(hover: none)').matches,
    touchPoints: navigator.maxTouchPoints || 0,
    isDesktopHost,
    isMobileSurface: readHostGlobal('__MORVALEN_SURFACE__') === 'mobile',
  })
  const { classList } = document.documentElement
  for (const type of ['mobile', 'tablet', 'desktop']) classList.toggle(`device-${type}`, type === device.deviceType)
  classList.toggle('desktop-runtime', isDesktopHost)
  classList.toggle('mobile-pointer', !isDesktopHost && device.hasTouchInput)
  return device
}

// ---- following it

let device: DeviceInfo | null = null
const listeners = new Set<() => void>()
let stopTracking: (() => void) | null = null

/** Keeps the device class on the document right until the answered function is called. */
export function trackDevice(): () => void {
  updateDevice()
  return followMediaQueries(['(pointer: coarse)', '(hover: none)'], () => {
    const known = device
    if (updateDevice() !== known) for (const listener of listeners) listener()
  })
}

/** The same object while nothing about it changes. */
function updateDevice(): DeviceInfo {
  const next = detectDevice()
  if (!device || JSON.stringify(next) !== JSON.stringify(device)) device = next
  return device
}

function subscribeDevice(listener: () => void): () => void {
  listeners.add(listener)
  stopTracking ??= trackDevice()
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    stopTracking?.()
    stopTracking = null
  }
}

export function useDeviceInfo(): DeviceInfo {
  return useSyncExternalStore(subscribeDevice, () => (device ??= detectDevice()))
}
