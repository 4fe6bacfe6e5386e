import { chmod, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/**
 * The least that a program must do to be taken for an OpenCode that is started as a service. Its name is its version; a beta has other
 * calls. The projects that it knows lie beside it.
 */
const service = `#!${process.execPath}
const { existsSync, mkdirSync, readFileSync, writeFileSync } = require('node:fs')
const { basename, dirname, join } = require('node:path')
const version = basename(process.argv[1])
const command = process.argv.slice(2).join(' ')
if (command === '--version' && version === '1.9.0') return console.log(version)
if (version === 'broken opencode') throw new Error('The disk is full')
if (/^(1|other)/.test(version) || command !== 'serve --service') throw new Error('No such command')
const about = version.includes('beta') ? '/api/health' : '/api/info'
const projects = join(dirname(process.argv[1]), 'projects.json')
const authorization = 'Basic ' + btoa('opencode:secret')
const server = require('node:http').createServer((request, response) => {
  if (request.headers.authorization !== authorization) return response.writeHead(401).end()
  if (request.url === '/api/event') return response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
  response.setHeader('content-type', 'application/json')
  if (request.url === '/api/project' && existsSync(projects)) return response.end(readFileSync(projects))
  if (request.url !== about) return response.writeHead(404).end()
  response.end(JSON.stringify({ healthy: true, version, pid: process.pid, token: process.env.TOKEN }))
})
server.listen(0, '127.0.0.1', () => {
  const folder = join(process.env.XDG_STATE_HOME, 'opencode')
  mkdirSync(folder, { recursive: true })
  const url = 'http://127.0.0.1:' + server.address().port
  writeFileSync(join(folder, 'service.json'), JSON.stringify({ url, pid: process.pid, version, password: 'secret' }))
})
`

/** As package managers install it: a small program that starts the real one and doesn't pass on its own end. */
const wrapper = (program: string) => `#!${process.execPath}
require('node:child_process').spawn(${JSON.stringify(program)}, process.argv.slice(2), { stdio: 'inherit' }).on('exit', process.exit)
`

async function writeProgram(path: string, text: string): Promise<string> {
  await writeFile(path, text)
  await chmod(path, 0o755)
  return path
}

export const writeService = (folder: string, version: string): Promise<string> => writeProgram(join(folder, version), service)
export const writeWrapper = (path: string, program: string): Promise<string> => writeProgram(path, wrapper(program))
