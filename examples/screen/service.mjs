/*
 * Serves a picture of a lamp that people and an agent can move, over one socket. A GET is answered
 * with the picture, held back until something has changed; any other request carries JSON, which
 * goes to `hear` at `/surface` and to `moveForAgent` elsewhere. All requests share the state
 * below, and `change` is what wakes a held answer.
 */
import { createServer } from 'node:http'
import { json } from 'node:stream/consumers'

const [width, height] = [320, 200]
const lamp = { x: 160, y: 100 }
let typed = ''
let isDrivenByUser = false

// A picture is asked for again and again. The answer waits until there is something new to see.
let hasChanged = true
/**
 * Does nothing until a picture request waits, so `change` may always call it.
 */
let answerWaiting = () => {}

function change(update) {
  update()
  hasChanged = true
  answerWaiting()
}

async function show(response, isFirst) {
  if (!hasChanged && !isFirst) await new Promise((resolve) => (answerWaiting = resolve))
  // Cleared right before drawing, with no `await` in between, so no change can slip by unseen.
  hasChanged = false
  const title = encodeURIComponent(typed || 'A lamp')
  response.writeHead(200, { 'content-type': 'image/bmp', 'x-width': width, 'x-height': height, 'x-title': title })
  response.end(drawBitmap())
}

// Any kind of picture will do that browsers can read.
function drawBitmap() {
  // The two BMP headers take 14 + 40 bytes, so the whole file has 54 + 320 * 200 * 3 = 192054.
  // Rows must fill a multiple of four bytes: 320 * 3 = 960 does, while another width may need
  // padding.
  const head = Buffer.alloc(54)
  head.write('BM')
  head.writeUInt32LE(54 + width * height * 3, 2)
  head.writeUInt32LE(54, 10)
  for (const [place, value] of [
    [14, 40],
    [18, width],
    [22, height],
    [26, 1 | (24 << 16)],
  ])
    head.writeUInt32LE(value, place)
  const pixels = Buffer.alloc(width * height * 3, 40)
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      // Rows begin at the bottom, colors with blue.
      if (Math.hypot(x - lamp.x, y - lamp.y) < 20) pixels.set([80, 200, 255], ((height - 1 - y) * width + x) * 3)
    }
  }
  return Buffer.concat([head, pixels])
}

// What people do on the screen.
function hear(message) {
  if (message.type === 'control') isDrivenByUser = message.controller === 'user'
  if (message.type === 'clipboard-read') return typed
  for (const event of message.events ?? []) {
    if (event.type === 'pointer' && event.buttons > 0) change(() => Object.assign(lamp, { x: event.x, y: event.y }))
    if (event.type === 'text') change(() => (typed += event.text))
    // Named keys such as "Enter" are longer than one character and are left out.
    if (event.type === 'key' && event.action === 'down' && event.key.length === 1 && !event.modifiers.ctrl)
      change(() => (typed += event.key))
  }
  return ''
}

function moveForAgent({ x, y }) {
  if (isDrivenByUser) return 'Somebody is moving the lamp by hand. Try again later.'
  change(() => Object.assign(lamp, { x, y }))
  return 'It is there now.'
}

createServer(async (request, response) => {
  if (request.method === 'GET') return show(response, request.url === '/surface?first')
  const body = await json(request)
  response.end(request.url === '/surface' ? hear(body) : moveForAgent(body))
}).listen(process.env.MORVALEN_SERVICE_SOCKET)
