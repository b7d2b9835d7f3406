/*
 * Turns one command into calls on the engine's tracks, transport and output, and answers whether
 * it could be carried out. Settings go straight to the part they concern, while notes and
 * synthetic tones pass through schedule, which queues them for a frame of the engine's clock or
 * does them at once. False answers come from a version or sample rate that differs, an effect that
 * can't be read, an invalid target or track id, or a preview with nothing to play; some cases hand
 * on the answer of the call they make.
 */
import {
  AUDIO_ENGINE_ABI_VERSION,
  type AudioEngineCommand,
  type PreviewStartCommand,
} from "@corvane/agent/audioEngine";
import { clampNumber } from "@corvane/sound-catalog";
import type { AudioEngine } from "./engine.ts";
import type { SampleBuffer } from "./parts.ts";
import { beatsPerBar } from "./tempoMap.ts";
import { readEffect } from "./track/readEffect.ts";
import type { VoiceCommand } from "./track/voiceSchedule.ts";

/**
 * A note that is played live is dated a moment ahead at most. One that seems to lie further off was dated by another
 * clock of the studio's page, as the sound of a key that is let go may be: it is due now.
 */
const LATEST_NOTE_SECONDS = 1;

/**
 * Carries out a command. False when that is impossible: the studio takes this for a failure of the whole engine, so a
 * command that merely finds nothing to do counts as carried out.
 */
export function executeCommand(engine: AudioEngine, command: AudioEngineCommand, previewFile?: SampleBuffer): boolean {
  const { tracks, playback, output, clock } = engine;
  const { isPlaying } = playback.transport;
  switch (command.type) {
    case "negotiate_version":
      return command.version === AUDIO_ENGINE_ABI_VERSION;
    case "configure":
      // Another sample rate needs another engine.
      return command.config.sampleRate === engine.sampleRate;

    case "set_transport":
      // The schedule is emptied before the transport starts or stops, so nothing that the start or
      // stop itself may queue is lost with it.
      if (command.clearScheduledCommands) engine.clearSchedule();
      if (command.playing) {
        playback.start(command, clock);
        output.effects.renew();
      } else {
        playback.stop(clock, command);
        if (command.resetTails) engine.kill("all", "playback", true);
      }
      return true;
    case "set_loop_region": {
      const { enabled, startBeats, endBeats } = command;
      // A start before the song is raised to beat 0, while the end is passed on as it came.
      // Switching the loop off hands over null, whatever the beats say.
      playback.transport.setLoop(enabled ? { start: Math.max(0, startBeats), end: endBeats } : null);
      return true;
    }

    case "upsert_track": {
      const { id, gain, pan, mute, solo } = command.track;
      tracks.get(id).setMix({ gain, pan, mute, solo }, 0, isPlaying);
      tracks.settle();
      return true;
    }
    case "remove_track":
      tracks.remove(command.trackId);
      return true;
    case "set_track_params": {
      const { trackId, rampMs = 0, gain, pan, mute, solo } = command;
      // Fields left out of the command are dropped here, so that they don't reach the mix as
      // undefined; upsert_track hands over its full mix instead.
      tracks.get(trackId).setMix(given({ gain, pan, mute, solo }), rampMs, isPlaying);
      tracks.settle();
      return true;
    }
    case "set_effect": {
      const isDone = tracks.get(command.trackId).setEffect(command.slot, command.effect, isPlaying);
      tracks.settle();
      return isDone;
    }
    case "set_output_effect": {
      const descriptor = readEffect(command.effect);
      // A missing effect is a valid request and goes on to the slot without a descriptor. Only an
      // effect that was given but couldn't be read is refused.
      if (command.effect && !descriptor) return false;
      return output.effects.set(command.slot, descriptor, output.isSounding);
    }
    case "set_param": {
      const { target, value, rampMs = 0 } = command;
      if (target.kind !== "instrument" || !Number.isFinite(target.trackId)) return false;
      return tracks.get(target.trackId).setMacro(target.param, value, clampNumber(rampMs, 0, 1000, 0), isPlaying);
    }
    case "hold_automation":
      // A hand may still move as the song ends. Nothing would let go of that in the next one.
      if (playback.isAtRest) return true;
      // Uses find rather than get: a track that isn't there is passed over, and the command still
      // counts as done. A null value is handed on as undefined.
      tracks.find(command.trackId)?.holdAutomation(command.target, command.value ?? undefined);
      return true;
    case "set_master":
      output.setGain(command.gain, command.rampMs ?? 0, isPlaying);
      return true;
    case "set_calibration":
      output.calibration.set(command);
      return true;
    case "set_metronome":
      output.metronome.set(command.clicks);
      return true;

    case "set_synth_patch":
      tracks.get(command.trackId).setPatch(command.patch, command.rampMs ?? 0, isPlaying);
      return true;
    case "set_synth_mod_wheel":
      tracks.get(command.trackId).instrument.setModWheel(command.value);
      return true;
    case "set_synth_pitch_bend":
      tracks.get(command.trackId).instrument.setPitchBend(command.value);
      return true;

    case "set_synthetic_source":
    case "note_off":
    case "synth_note_off":
      // The end of a note may lie any time ahead and still keeps its date. Were it held to the
      // limit for live notes, an end dated further off would be carried out at once and cut the
      // note short.
      return schedule(engine, command, command.trackId, Number.POSITIVE_INFINITY);
    case "note_on":
    case "synth_note_on":
      return schedule(engine, command, command.layer.trackId, LATEST_NOTE_SECONDS);
    case "clear_scheduled_commands":
      engine.clearSchedule(command.scheduleGroupId);
      return true;

    case "sampler_all_notes_off":
      for (const { instrument } of tracks.all) instrument.releaseSampled(command.voiceScope);
      return true;
    case "synth_all_notes_off":
      for (const { instrument } of tracks.all) instrument.releaseSynth(command.voiceScope);
      return true;
    case "all_notes_off":
      for (const { instrument } of tracks.all) {
        instrument.releaseSampled();
        instrument.releaseSynth();
      }
      return true;
    case "kill_sampler_voices":
      engine.kill("sampled", command.voiceScope, command.resetTails === true);
      return true;
    case "kill_synth_voices":
      engine.kill("synth", command.voiceScope, command.resetTails === true);
      return true;

    case "register_sample_buffer":
      return engine.addInlineSample(command.buffer);
    case "reset":
      // Leaving the flag out resets the diagnostics too, whereas resetTails in the kill commands
      // has to be true to count.
      engine.reset(command.resetDiagnostics !== false);
      return true;
    case "reset_diagnostics":
      engine.resetCounts();
      return true;
    case "set_diagnostics_focus":
      engine.focusId = command.trackId;
      return true;

    case "preview_start":
      if (!command.notes && !previewFile) return false;
      output.preview.start(command, previewFile, framesToStart(engine, command));
      return true;
    case "preview_stop":
      output.preview.stop();
      return true;
    case "set_preview_gain":
      output.preview.setGain(command.gain);
      return true;
  }
}

/**
 * Queues a command for its frame, or does it now if that frame has come or lies beyond the limit.
 * At 48000 Hz with the clock at 48000 and a limit of one second, a note dated 1.5 s gets frame
 * 72000 and waits; one dated 2.5 s gets 120000, beyond 96000, and sounds at once.
 */
function schedule(engine: AudioEngine, command: VoiceCommand, trackId: number, latestSeconds: number): boolean {
  if (!Number.isFinite(trackId)) return false;
  const track = engine.tracks.get(trackId);
  // A command for a track that isn't played is dropped, yet counts as carried out, since false
  // would pass for a failure of the engine.
  if (!track.isPlayed) return true;
  const { timeSeconds = 0 } = command;
  const frame = Math.round(timeSeconds * engine.sampleRate);
  if (frame > engine.clock && frame <= engine.clock + latestSeconds * engine.sampleRate) {
    track.schedule.add(frame, command);
  } else {
    // A command without a time has frame 0 and would look late whenever the clock has moved on, so
    // only those with a date are counted.
    if (timeSeconds > 0 && frame < engine.clock) engine.counts.late++;
    track.schedule.do(command);
  }
  return true;
}

/** The frames until the next bar of the music, or until its loop begins anew. */
function framesToStart({ playback }: AudioEngine, { quantize, timeSignature }: PreviewStartCommand): number {
  const { transport } = playback;
  if (quantize === "now" || !transport.isPlaying) return 0;
  const barBeats = beatsPerBar(timeSignature);
  // With four beats to a bar, beat 5.2 gives 1.3 bars, rounded up to 2, so beat 8. The small
  // tolerance keeps a position a hair past a bar line from waiting a whole bar; the distance may
  // then be slightly negative, which the next line raises to 0.
  const nextBar = Math.ceil(transport.beats / barBeats - 1e-6) * barBeats;
  return Math.max(0, Math.min(transport.frameAt(nextBar) - transport.frame, transport.framesToJump));
}

/**
 * Keeps zero, false and null, and drops only undefined: { gain: 0, pan: undefined } becomes {
 * gain: 0 }.
 */
function given<Fields extends object>(fields: Fields): Partial<Fields> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Fields>;
}
