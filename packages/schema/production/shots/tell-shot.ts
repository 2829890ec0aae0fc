import type { GeneratedScriptShot } from '../generated-script'

/** What a shot shows, in words alone: the description of a group begins with timings and camera terms, which would fill a line. */
export function tellShot({ timelineSegments = [], visualDescription }: GeneratedScriptShot): string {
  return timelineSegments.length > 1 ? timelineSegments.map((segment) => segment.visualDescription).join(' ') : visualDescription
}
