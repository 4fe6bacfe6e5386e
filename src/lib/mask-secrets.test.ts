import { expect, test } from 'vitest'
import { maskSecrets } from './mask-secrets'

test.each([
  [
    'npx -y @modelcontextprotocol/server-filesystem /home/ada/projects',
    'npx -y @modelcontextprotocol/server-filesystem /home/ada/projects',
  ],
  ['npx server --api-key abc --verbose', 'npx server --api-key •••• --verbose'],
  ['npx server --token=abc --port=80', 'npx server --token=•••• --port=80'],
  ['npx server --pass abc -e DB_PASS=abc --passes 2', 'npx server --pass •••• -e DB_PASS=•••• --passes 2'],
  ['docker run -e GITHUB_TOKEN=abc -e LEVEL=info image', 'docker run -e GITHUB_TOKEN=•••• -e LEVEL=info image'],
  ['psql postgresql://ada:love@localhost:5432/db', 'psql postgresql://ada:••••@localhost:5432/db'],
  ['https://mcp.example.com/sse?apikey=abc&page=2', 'https://mcp.example.com/sse?apikey=••••&page=2'],
  ['https://example.com/s/1b4e28ba-2fa1-11d2-883f-0016d3cca427/mcp', 'https://example.com/s/••••/mcp'],
  ['git+https://ghp16C7e42F292c6912E7@example.com/a.git', 'git+https://••••@example.com/a.git'],
])('%s', (command, shown) => {
  expect(maskSecrets(command.split(' '))).toBe(shown)
})

test('a header in one argument', () => {
  expect(maskSecrets(['mcp-remote', '--header', 'Authorization: Bearer abc'])).toBe('mcp-remote --header Authorization: ••••')
})
