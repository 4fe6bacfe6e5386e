// The layers of src/, lowest first. A room may import its own layer and everything below it.
const layers = [
  ['contract', 'lib'],
  ['runtime'],
  ['shell', 'ui', 'theme', 'i18n'],
  ['sync'],
  ['sessions', 'config'],
  // What several of the rooms above use.
  ['markdown'],
  ['kit'],
  ['accounts'],
  ['terminal'],
  ['git'],
  ['source-control'],
  ['review'],
  ['files'],
  ['chat'],
  ['voice', 'usage'],
  ['settings'],
  ['sidebar'],
  ['attempts', 'access', 'automation', 'spaces', 'extensions', 'desktop', 'mobile'],
  ['app'],
  ['entries'],
]

const rooms = layers.flat()

function forbid(names, message) {
  return ['error', { patterns: [{ regex: names, message }] }]
}

// Rooms are folders, and a file may lie up to four folders deep in its room: each depth has its own way up to src/.
const layerRules = layers.flatMap((layer, index) => {
  const above = layers.slice(index + 1).flat()
  if (above.length === 0) return []
  return layer.flatMap((room) =>
    [0, 1, 2, 3].map((depth) => ({
      files: [`src/${room}/${'*/'.repeat(depth)}*.{ts,tsx}`],
      rules: {
        'no-restricted-imports': forbid(
          `^(\\.\\./){${depth + 1}}(${above.join('|')})/`,
          `src/${room} may not import from a layer above it: let the upper room enter itself in a table of this one.`,
        ),
      },
    })),
  )
})

export default {
  plugins: ['typescript', 'unicorn', 'oxc', 'import', 'react'],
  categories: { correctness: 'error' },
  rules: {
    'import/no-cycle': 'error',
    'no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrorsIgnorePattern: '^_' }],
    'react/rules-of-hooks': 'error',
    'react/exhaustive-deps': 'error',
    'typescript/consistent-type-imports': 'error',
    'typescript/no-explicit-any': 'error',
    'no-var': 'error',
    'prefer-const': 'error',
    eqeqeq: ['error', 'always', { null: 'ignore' }],
    'unicorn/no-thenable': 'off',
    // Copies of lists and sets are made on purpose, so that a listener may leave while all are called.
    'unicorn/no-useless-spread': 'off',
  },
  ignorePatterns: ['dist', 'node_modules'],
  overrides: [
    ...layerRules,
    // Playwright hands its fixtures on with a function called `use`, which is no hook.
    { files: ['e2e/**/*.ts'], rules: { 'react/rules-of-hooks': 'off' } },
    {
      files: ['server/**/*.ts'],
      rules: {
        'no-restricted-imports': forbid(
          `/src/(${rooms.filter((room) => room !== 'contract' && room !== 'lib').join('|')})/`,
          'The server shares only src/contract and src/lib with the application.',
        ),
      },
    },
  ],
}
