import { createServer, request } from 'node:http'

// The baseline of the server's figures: an empty page, and everything else handed on as it comes.
const { UPSTREAM } = process.env
const page = '<!doctype html><title>Empty</title><div id="root"></div>'

const server = createServer((incoming, answer) => {
  if (!UPSTREAM || incoming.url === '/') {
    answer.writeHead(200, { 'content-type': 'text/html' }).end(page)
    return
  }
  const onward = request(UPSTREAM + incoming.url, { method: incoming.method, headers: incoming.headers }, (response) => {
    answer.writeHead(response.statusCode ?? 502, response.headers)
    response.pipe(answer)
  })
  answer.on('close', () => onward.destroy())
  onward.on('error', () => answer.destroy())
  incoming.pipe(onward)
})

server.listen(0, '127.0.0.1', () => console.log(`http://localhost:${server.address().port}`))
