import { createServer } from 'node:http'
import { json } from 'node:stream/consumers'

// Runs on the machine of the server, from when it is first needed until nobody has asked for ten minutes. It answers at the socket that
// it is told, and nobody else can reach it.

const tide = () => ({ tide: new Date().getHours() % 12 < 6 ? 'rising' : 'falling' })

// Tools of the agent are asked for at "/tools/" and their name. The body is what the agent has put in.
async function answerTool(request) {
  const { place } = await json(request)
  return { place, ...tide() }
}

createServer(async (request, response) => {
  const answer = request.url === '/tools/tide' ? await answerTool(request) : request.url === '/tide' ? tide() : null
  response.writeHead(answer ? 200 : 404, { 'content-type': 'application/json' })
  response.end(JSON.stringify(answer))
}).listen(process.env.MORVALEN_SERVICE_SOCKET)
