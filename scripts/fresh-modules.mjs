import { vi } from 'vitest'

// Runs before each test file that shares its process with others, so that it finds no store as another file has left it.
vi.resetModules()
