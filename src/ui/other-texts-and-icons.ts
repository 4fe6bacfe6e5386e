// The build fills this file with the texts and icons that the first screen does not name (scripts/vite/start-data.mjs).
// oxlint-disable-next-line unicorn/require-module-specifiers
export {}
