/*
 * Checks how device class, processor, operating system and hardware keys are told from what
 * browser and host report. `classifyDevice` gets plain facts, while the other functions read
 * globals that each case sets beforehand. Those are put back after each test, so no case sees the
 * values of another.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { writeHostGlobal } from './host-globals'
import { classifyDevice, detectDevice, type DeviceFacts, isHardwareKey, normalizeArch, operatingSystem } from './platform'

// Host globals are written directly, so `unstubAllGlobals` alone would not reset them.
afterEach(() => {
  writeHostGlobal('__MORVALEN_SURFACE__', undefined)
  writeHostGlobal('__MORVALEN_DESKTOP_SHELL__', undefined)
  vi.unstubAllGlobals()
})

const mouse: DeviceFacts = {
  width: 1440,
  height: 900,
  coarsePointer: false,
  noHover: false,
  touchPoints: 0,
  isDesktopHost: false,
  isMobileSurface: false,
}
/**
 * Keeps the size of `mouse`, so the cases below override width, and height where it matters.
 */
const touch: DeviceFacts = { ...mouse, coarsePointer: true, noHover: true, touchPoints: 5 }

// At 1366 the width is beyond the tablet range up to 1024, and only five touch points without a
// mouse make it a tablet. In the phone application 844 by 390 is wide enough for one, but lower
// than the 600 needed.
test.each([
  ['a mouse and a narrow window', { ...mouse, width: 600 }, 'desktop'],
  ['a phone', { ...touch, width: 390 }, 'mobile'],
  ['a tablet upright', { ...touch, width: 820 }, 'tablet'],
  ['a large tablet on its side', { ...touch, width: 1366 }, 'tablet'],
  ['a laptop with a touch screen', { ...mouse, touchPoints: 10 }, 'desktop'],
  ['a desktop window on a touch screen', { ...touch, width: 500, isDesktopHost: true }, 'desktop'],
  ['a window that shows the phone application', { ...mouse, isMobileSurface: true }, 'mobile'],
  ['a phone on its side in the phone application', { ...touch, width: 844, height: 390, isMobileSurface: true }, 'mobile'],
  ['a tablet in the phone application', { ...touch, width: 820, height: 1180, isMobileSurface: true }, 'tablet'],
])('%s counts as %s', (_, facts, expected) => {
  const device = classifyDevice(facts)
  expect(device.deviceType).toBe(expected)
  // Exactly one of the three flags may be set.
  expect([device.isMobile, device.isTablet, device.isDesktop].filter(Boolean)).toHaveLength(1)
})

test.each([
  ['a tablet', 1280, 800, 'tablet'],
  ['a phone', 844, 390, 'mobile'],
])('%s on its side stays what it is while a keyboard covers half of it', (_, width, height, expected) => {
  writeHostGlobal('__MORVALEN_SURFACE__', 'mobile')
  // Some browsers turn the screen along, and some don't.
  for (const screen of [
    { width, height },
    { width: height, height: width },
  ]) {
    // Halving leaves the tablet 400 high, under the limit of 600, but the shorter side of the
    // screen restores 800. The phone gets back 390 and stays below it. Taking the shorter side
    // makes both orientations of the screen agree.
    vi.stubGlobal('window', { innerWidth: width, innerHeight: height / 2, screen })
    vi.stubGlobal('navigator', { userAgent: '', maxTouchPoints: 5 })
    // Both media queries match: a coarse pointer and no hover.
    vi.stubGlobal('matchMedia', () => ({ matches: true }))
    // `detectDevice` also toggles classes on the document, so it needs something to write to.
    vi.stubGlobal('document', { documentElement: { classList: { toggle() {} } } })
    expect(detectDevice().deviceType).toBe(expected)
  }
})

// The sources rank shell, browser, agent text. In the first two rows a later source names another
// processor and is not heard.
test.each([
  [{ arch: 'AArch64' }, undefined, 'Win64; x64', 'arm64'],
  [undefined, 'x86', 'aarch64', 'x64'],
  [undefined, undefined, 'Mozilla/5.0 (Windows NT 10.0; Win64)', 'x64'],
  [undefined, undefined, 'Mozilla/5.0 (Linux; armv8l)', 'arm64'],
  [undefined, undefined, 'Mozilla/5.0', 'unknown'],
])('shell %j, browser %j and agent text %j mean %s', (shell, architecture, userAgent, expected) => {
  writeHostGlobal('__MORVALEN_DESKTOP_SHELL__', shell)
  vi.stubGlobal('navigator', { userAgent, userAgentData: { architecture } })
  expect(normalizeArch()).toBe(expected)
})

// The iPad and the Mac send the same agent text; only the touch points tell them apart.
test.each([
  ['an iPhone', 'Mozilla/5.0 (iPhone; CPU iPhone OS 16_4 like Mac OS X)', 5, 'ios'],
  ['an iPad, which calls itself a Mac', 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 5, 'ios'],
  ['a Mac', 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)', 0, 'darwin'],
  ['an Android phone', 'Mozilla/5.0 (Linux; Android 14; Pixel 7)', 5, 'android'],
])('%s is known by its system', (_, userAgent, maxTouchPoints, expected) => {
  vi.stubGlobal('navigator', { userAgent, maxTouchPoints })
  expect(operatingSystem()).toBe(expected)
})

// The limit is 0.7 of the screen's height: of 844 that is 590.8, so 680 passes and 506 does not;
// of 667 it is 466.9, so 498 passes. In the last row 690 is above 560, and only the empty code
// decides.
test.each([
  ['beside an iPhone, with its bar of shortcuts', 'Enter', 844, 680, true],
  ['on the screen of an iPhone', 'Enter', 844, 506, false],
  ['beside a small phone', 'Enter', 667, 498, true],
  ['that floats on the screen of an Android phone', '', 800, 690, false],
])('a key of a keyboard %s is known', (_, code, screenHeight, height, expected) => {
  vi.stubGlobal('window', { screen: { height: screenHeight }, visualViewport: { height, scale: 1 } })
  expect(isHardwareKey({ code })).toBe(expected)
})
