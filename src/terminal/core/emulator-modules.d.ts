// The package names a file for browsers that it doesn't have. This one works in browsers and in Node.js.
declare module '@xterm/headless/lib-headless/xterm-headless.mjs' {
  export { Terminal } from '@xterm/headless'
}
