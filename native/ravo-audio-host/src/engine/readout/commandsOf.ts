import type { AudioEngineCommand, InstrumentParamTarget } from "@corvane/agent/audioEngine";
import type { AudioEngine } from "../engine.ts";
import type { Track } from "../track/track.ts";

/**
 * The commands that make another engine, with the same samples and the same plan, sound like this one. A new sample
 * rate needs a new engine, and no setting may get lost on the way.
 */
export function commandsOf({ tracks, output, playback, focusId }: AudioEngine): AudioEngineCommand[] {
  const loop = playback.transport.loopBeats;
  return [
    ...tracks.all.filter(({ isLeaving, hasMixer }) => hasMixer && !isLeaving).flatMap(commandsOfTrack),
    ...output.effects.slots.map((effect, slot) => ({ type: "set_output_effect" as const, slot, effect })),
    { type: "set_master", gain: output.fader.mix.gain },
    { type: "set_metronome", clicks: output.metronome.clicks },
    { type: "set_loop_region", enabled: loop !== null, startBeats: loop?.start ?? 0, endBeats: loop?.end ?? 0 },
    { type: "set_diagnostics_focus", trackId: focusId },
  ];
}

function commandsOfTrack({ id: trackId, fader, effects, instrument }: Track): AudioEngineCommand[] {
  const { patch, modWheel, macroValues } = instrument;
  return [
    { type: "upsert_track", track: { id: trackId, ...fader.mix } },
    ...effects.slots.map((effect, slot) => ({ type: "set_effect" as const, trackId, slot, effect })),
    ...(patch ? [{ type: "set_synth_patch" as const, trackId, patch }] : []),
    ...(modWheel > 0 ? [{ type: "set_synth_mod_wheel" as const, trackId, value: modWheel }] : []),
    ...[...macroValues].map(([param, value]) => {
      const target = { kind: "instrument", trackId, param } as InstrumentParamTarget;
      return { type: "set_param" as const, target, value };
    }),
  ];
}
