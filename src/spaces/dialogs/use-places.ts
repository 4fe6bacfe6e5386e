import { useCallback } from 'react'
import { spacePlace, type SpacePlace, type SpacePlaceId, spacesMachine } from '../../contract/spaces'
import { translateFailure } from '../../i18n/translate-failure'
import { callServer } from '../../runtime/call-server'
import { useRead } from '../../kit/use-read'

/** The other machine on which spaces can run. Null: none was named, or it is not known yet. */
export function useMachine() {
  const read = useCallback((signal: AbortSignal) => callServer('/api/spaces/machine', spacesMachine, { signal }), [])
  const { value, again } = useRead(read)
  return { machine: value?.machine ?? null, again }
}

export type PlaceReading = { place: SpacePlace | null; /** Why no space can run there. */ problem: string | null; check(): void }

/** Whether spaces can run there. Each place by itself, as one that is off takes long to say so. `name`: another one is another place. */
export function usePlace(id: SpacePlaceId, name: string | null = null): PlaceReading {
  const read = useCallback(
    async (signal: AbortSignal) => {
      if (id === 'machine' && name === null) return null
      return callServer(`/api/spaces/places/${id}`, spacePlace, { signal })
    },
    [id, name],
  )
  const { value, failure, isReading, again } = useRead(read)
  const place = isReading || (value && value.machine !== name) ? null : value
  const unavailable = place?.code && translateFailure(place.code, place)
  return { place, problem: isReading ? null : (failure ?? unavailable ?? place?.message ?? null), check: again }
}
