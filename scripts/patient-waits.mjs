import { vi } from 'vitest'

// What comes at once on a quiet machine may take very long on a busy one. By itself vitest waits for a second, and has no setting.
for (const name of ['waitFor', 'waitUntil']) {
  const wait = vi[name]
  // Test files that share their process share this, too.
  if (wait.isPatient) continue
  const waitPatiently = (check, options) => wait(check, typeof options === 'number' ? options : { timeout: 15_000, ...options })
  vi[name] = Object.assign(waitPatiently, { isPatient: true })
}
