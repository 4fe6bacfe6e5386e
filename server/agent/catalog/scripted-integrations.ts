import type { IntegrationMethod } from '@opencode/client'

export type Integration = { id: string; name: string; metadata?: { websearch?: boolean; source?: string }; methods: IntegrationMethod[] }

/** What a code sign-in accepts. The instructions say so: no service is behind it. */
export const signInCode = '1234'
/** What a sign-in on another device asks to enter there. */
export const deviceCode = 'LNTN-4821'

const regions = [
  { value: 'north', label: 'North', description: 'The default' },
  { value: 'south', label: 'South' },
]

/** Integrations with every kind of sign-in there is. None of them reaches a service. */
export const scriptedIntegrations: Integration[] = [
  {
    id: 'lantern',
    name: 'Lantern (scripted)',
    methods: [
      {
        type: 'key',
        label: 'API key',
        form: [
          { key: 'region', type: 'string', title: 'Region', required: true, options: regions, default: 'north' },
          {
            key: 'help',
            type: 'external',
            title: 'Where keys come from',
            url: 'https://example.com/lantern/keys',
            description: 'Any text will do here. One with “wrong” in it is refused, one with “expired” only when it is used.',
          },
          {
            key: 'gateway',
            type: 'string',
            title: 'Gateway address',
            format: 'uri',
            placeholder: 'https://',
            required: true,
            when: [{ key: 'region', op: 'eq', value: 'south' }],
          },
        ],
      },
      { id: 'browser', type: 'oauth', label: 'Sign in with the browser' },
      { id: 'account', type: 'oauth', label: 'Sign in with a code' },
      { id: 'device', type: 'oauth', label: 'Sign in on another device' },
      { id: 'visit', type: 'oauth', label: 'Sign in for one minute' },
      { id: 'stranger', type: 'oauth', label: 'Sign in and be turned away' },
      { type: 'env', names: ['LANTERN_API_KEY'] },
    ],
  },
  {
    id: 'harbour',
    name: 'Harbour (scripted)',
    methods: [
      { type: 'key', label: 'API key' },
      {
        id: 'workspace',
        type: 'external',
        label: 'Use the workspace of this machine',
        form: [
          { key: 'workspace', type: 'string', title: 'Workspace', required: true, placeholder: 'my-team' },
          { key: 'seats', type: 'integer', title: 'Seats', minimum: 1, maximum: 50, default: 1 },
        ],
      },
      { id: 'program', type: 'command', label: 'Sign in with a program', command: [process.execPath, '--version'] },
    ],
  },
  {
    id: 'lighthouse-search',
    name: 'Lighthouse Search (scripted)',
    metadata: { websearch: true },
    methods: [
      { type: 'key', label: 'API key' },
      { type: 'env', names: ['LIGHTHOUSE_SEARCH_API_KEY'] },
    ],
  },
]
