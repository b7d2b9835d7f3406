import type {
  AudioEngineCommand,
  EffectDescriptor,
  PlaybackAutomationLane,
  PlaybackPlan,
  PlaybackPlanTrack,
  TrackMixParams,
} from "@corvane/agent";
import { keyText } from "./keyText.ts";

interface SentEffect {
  key: string;
  kind?: string;
  /** What a new plan must leave as it is for the effect's own parameters to stay. */
  identity?: string;
}

interface SentTrack {
  mixer?: TrackMixParams;
  /** By slot, what it holds. */
  effects: Map<number, SentEffect>;
  source?: string;
}

type Command<Type extends AudioEngineCommand["type"]> = Extract<AudioEngineCommand, { type: Type }>;

/**
 * What the host was last told of mixer, effects and tones, so that a synchronisation of all tracks sends only what is
 * new. What the installed plan automates changes by itself: it is always sent, and never remembered.
 */
export class SentStateCache {
  readonly #tracks = new Map<number, SentTrack>();
  #master: number | undefined;
  readonly #outputEffects = new Map<number, string>();

  #automatedMaster = false;
  readonly #automatedTracks = new Set<number>();
  /** The engine's tracks that any plan has had since the engine was configured. */
  readonly #planTracks = new Set<number>();

  /** Remembers all of the commands, and answers those that have to be sent. */
  prepare(commands: readonly AudioEngineCommand[], skipUnchanged: boolean): AudioEngineCommand[] {
    return commands.filter((command) => this.#record(command, skipUnchanged));
  }

  /** For a plan that the host has accepted. It brings a state of its own for each of its tracks. */
  recordPlaybackPlan({ tracks, automationLanes = [] }: PlaybackPlan): void {
    for (const track of tracks) this.#recordPlanTrack(track);
    this.clearPlaybackPlan();
    for (const lane of automationLanes) this.#recordLane(lane, tracks);
  }

  clearPlaybackPlan(): void {
    this.#automatedMaster = false;
    this.#automatedTracks.clear();
  }

  /** Forgets what was sent, when it isn't known what of it has arrived. */
  forgetSent(): void {
    this.#tracks.clear();
    this.#outputEffects.clear();
    this.#master = undefined;
  }

  /** Forgets everything, for an engine that begins anew. */
  clear(): void {
    this.forgetSent();
    this.clearPlaybackPlan();
    this.#planTracks.clear();
  }

  /** Whether the command has to be sent. */
  #record(command: AudioEngineCommand, skipUnchanged: boolean): boolean {
    switch (command.type) {
      case "reset":
        this.clear();
        return true;
      case "remove_track":
        this.#tracks.delete(command.trackId);
        this.#planTracks.delete(command.trackId);
        return true;
      case "upsert_track":
        return this.#recordMixer(command, skipUnchanged);
      case "set_track_params":
        this.#changeMixer(command);
        return true;
      case "set_synthetic_source":
        return this.#recordSource(command, skipUnchanged);
      case "set_effect":
        return this.#recordEffect(command, skipUnchanged);
      case "set_output_effect": {
        const key = keyText(command.effect);
        if (skipUnchanged && this.#outputEffects.get(command.slot) === key) return false;
        this.#outputEffects.set(command.slot, key);
        return true;
      }
      case "set_master":
        if (this.#automatedMaster) return true;
        if (skipUnchanged && this.#master === command.gain) return false;
        this.#master = command.gain;
        return true;
      case "set_param":
        this.#forgetParam(command.target);
        return true;
      default:
        return true;
    }
  }

  #recordMixer({ track: { id, ...mixer } }: Command<"upsert_track">, skipUnchanged: boolean): boolean {
    if (this.#automatedTracks.has(id)) return true;
    const sent = this.#entryOf(id);
    if (skipUnchanged && isSameMixer(sent.mixer, mixer)) return false;
    sent.mixer = mixer;
    return true;
  }

  #changeMixer({ trackId, gain, pan, mute, solo }: Command<"set_track_params">): void {
    const sent = this.#tracks.get(trackId);
    if (!sent?.mixer) return;
    const { mixer } = sent;
    sent.mixer = {
      gain: gain ?? mixer.gain,
      pan: pan ?? mixer.pan,
      mute: mute ?? mixer.mute,
      solo: solo ?? mixer.solo,
    };
  }

  #recordSource({ type: _, ...tone }: Command<"set_synthetic_source">, skipUnchanged: boolean): boolean {
    const sent = this.#entryOf(tone.trackId);
    if (tone.timeSeconds !== undefined) {
      sent.source = undefined;
      return true;
    }
    const source = tone.enabled ? keyText(tone) : "disabled";
    if (skipUnchanged && sent.source === source) return false;
    sent.source = source;
    return true;
  }

  #recordEffect({ trackId, slot, effect }: Command<"set_effect">, skipUnchanged: boolean): boolean {
    if (this.#automatedTracks.has(trackId)) return true;
    const { effects } = this.#entryOf(trackId);
    const sent = describeEffect(effect);
    if (skipUnchanged && effects.get(slot)?.key === sent.key) return false;
    // The engine moves an effect: a track has one of each kind.
    for (const [other, { kind }] of effects) {
      if (other !== slot && kind !== undefined && kind === sent.kind) effects.delete(other);
    }
    effects.set(slot, sent);
    return true;
  }

  #forgetParam(target: { kind: string; trackId?: number; slot?: number }): void {
    if (target.kind === "master") this.#master = undefined;
    const sent = this.#tracks.get(target.trackId ?? -1);
    if (!sent) return;
    if (target.kind === "track") sent.mixer = undefined;
    if (target.kind === "effect") sent.effects.delete(target.slot ?? -1);
  }

  #recordPlanTrack(track: PlaybackPlanTrack): void {
    const isNew = !this.#planTracks.has(track.engineTrackId);
    this.#planTracks.add(track.engineTrackId);
    const sent = this.#tracks.get(track.engineTrackId);
    if (!sent) return;
    if (isNew && !isSameMixer(sent.mixer, track)) sent.mixer = undefined;
    track.effects.forEach((effect, slot) => {
      const known = sent.effects.get(slot);
      if (!known) return;
      const planned = describeEffect(effect);
      const isKept = isNew ? known.key === planned.key : known.identity === planned.identity;
      if (!isKept) sent.effects.delete(slot);
    });
  }

  #recordLane({ enabled, target }: PlaybackAutomationLane, tracks: readonly PlaybackPlanTrack[]): void {
    if (enabled === false || target.kind === "instrument" || target.kind === "midi") return;
    if (target.kind === "master") {
      this.#automatedMaster = true;
      this.#master = undefined;
      return;
    }
    const track = tracks.find(({ trackId }) => trackId === target.trackId);
    if (!track) return;
    this.#automatedTracks.add(track.engineTrackId);
    this.#tracks.delete(track.engineTrackId);
  }

  #entryOf(trackId: number): SentTrack {
    const sent = this.#tracks.get(trackId) ?? { effects: new Map() };
    this.#tracks.set(trackId, sent);
    return sent;
  }
}

function isSameMixer(one: TrackMixParams | undefined, other: TrackMixParams): boolean {
  return (
    one !== undefined &&
    one.gain === other.gain &&
    one.pan === other.pan &&
    one.mute === other.mute &&
    one.solo === other.solo
  );
}

function describeEffect(effect: EffectDescriptor | null | undefined): SentEffect {
  const key = keyText(effect);
  if (!effect) return { key };
  const { kind } = effect;
  const route = "route" in effect && effect.route === "send" ? "send" : "insert";
  const busId = "busId" in effect ? Math.max(0, Math.trunc(effect.busId)) : 0;
  return { key, kind, identity: `${kind}:${route}:${busId}` };
}
