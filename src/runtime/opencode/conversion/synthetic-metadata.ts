import type { JsonValue } from '@opencode/client'

/** Metadata as it comes back from OpenCode: what JSON can't hold is gone. */
export function toSyntheticMetadata(metadata: Record<string, unknown>): Record<string, JsonValue> {
  return JSON.parse(JSON.stringify(metadata)) as Record<string, JsonValue>
}
