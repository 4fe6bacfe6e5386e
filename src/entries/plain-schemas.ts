import { config } from 'zod'

// The page's content policy forbids compiled schemas. Left to find that out, the library throws, which is slow this early.
config({ jitless: true })
