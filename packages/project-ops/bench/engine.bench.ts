// Every edit, from a dragged fader to the agent's, goes through the engine. The reference is a copy of the whole project,
// which is what an edit would cost if snapshots shared nothing.
import { applyProjectOperations } from "../src/engine.ts";
import type { ProjectOperation } from "../src/operationForms.ts";
import { crossfadeTo, testAudioClip } from "../src/testing/audioClips.ts";
import { testClip, testSnapshot, testTrack } from "../src/testing/project.ts";

const MAX_RATIO = 1 / 20;
const MAX_RATIO_OF_ALL = 10;
const TRACKS = 50;
const CLIPS_PER_TRACK = 100;

const notes = Array.from({ length: 16 }, (_, step) => `@${1 + (step >> 2)}:${1 + (step % 4)} C4 90 → 0.5`).join("\n");
const tracks = Array.from({ length: TRACKS }, (_, index) =>
  testTrack(index + 1, { trackKind: index === 0 ? "audio" : "midi" }),
);
const clips = tracks.flatMap((track, trackIndex) =>
  Array.from({ length: CLIPS_PER_TRACK }, (_, index) => {
    const number = trackIndex * CLIPS_PER_TRACK + index + 1;
    // One track's crossfades, for every edit has to look after them.
    return trackIndex === 0
      ? testAudioClip(number, index + 1 < CLIPS_PER_TRACK ? crossfadeTo(number + 1) : {})
      : testClip(number, { trackId: track.id, startBeat: index * 8, ravoscript: notes });
  }),
);
const snapshot = testSnapshot({ tracks, clips });

const clipId = clips[clips.length / 2]!.id;
const edits: Record<string, ProjectOperation> = {
  "new notes": { type: "clip.update", clipId, patch: { ravoscript: "@1:1 C4 90 → 1" } },
  "a new name": { type: "clip.update", clipId, patch: { name: "Chorus" } },
  "a new place": { type: "clip.update", clipId, patch: { startBeat: clips[clips.length / 2]!.startBeat + 2 } },
};

const copy = median(() => structuredClone(snapshot));
console.log(`structuredClone of ${clips.length} clips: ${copy.toFixed(3)} ms`);

let slowest = 0;
for (const [name, edit] of Object.entries(edits)) {
  const time = median(() => applyProjectOperations(snapshot, [edit]));
  slowest = Math.max(slowest, time / copy);
  console.log(
    `one clip gets ${name}: ${time.toFixed(3)} ms, ${(time / copy).toFixed(4)} of the copy (at most ${MAX_RATIO})`,
  );
}

// As a change of meter does: each edit of the batch costs the same, however many there are.
const rewriting = clips
  .filter(({ asset }) => !asset)
  .map(({ id }): ProjectOperation => ({ type: "clip.update", clipId: id, patch: { ravoscript: `${notes}\n` } }));
const ofAll = median(() => applyProjectOperations(snapshot, rewriting)) / copy;
console.log(`all clips get new notes: ${ofAll.toFixed(2)} times the copy (at most ${MAX_RATIO_OF_ALL})`);
process.exit(slowest > MAX_RATIO || ofAll > MAX_RATIO_OF_ALL ? 1 : 0);

function median(run: () => unknown): number {
  const times = Array.from({ length: 60 }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return times.sort((a, b) => a - b)[times.length >> 1]!;
}
