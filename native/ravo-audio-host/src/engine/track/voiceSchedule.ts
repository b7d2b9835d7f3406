import type { AudioEngineCommand } from "@corvane/agent/audioEngine";
import { DEFAULT_SCOPE, type Instrument } from "./instrument.ts";

/** The commands that can be scheduled for a later moment. */
export type VoiceCommand = Extract<
  AudioEngineCommand,
  { type: "set_synthetic_source" | "note_on" | "synth_note_on" | "note_off" | "synth_note_off" }
>;

interface Entry {
  frame: number;
  command: VoiceCommand;
}

/** Carries out an instrument's scheduled commands at their frames of the engine's clock. */
export class VoiceSchedule {
  readonly #instrument: Instrument;
  /** Ordered by their frames. */
  #entries: Entry[] = [];

  constructor(instrument: Instrument) {
    this.#instrument = instrument;
  }

  get count(): number {
    return this.#entries.length;
  }

  get groupIds(): readonly (string | undefined)[] {
    return this.#entries.map(({ command }) => command.scheduleGroupId);
  }

  get nextFrame(): number {
    return this.#entries.length > 0 ? this.#entries[0].frame : Number.POSITIVE_INFINITY;
  }

  add(frame: number, command: VoiceCommand): void {
    // Searched from the end, since most commands come in order. Those for the same frame keep their order.
    let place = this.#entries.length;
    while (place > 0 && this.#entries[place - 1].frame > frame) place--;
    this.#entries.splice(place, 0, { frame, command });
  }

  /** Carries out what is due by a frame. */
  doUntil(frame: number): void {
    while (this.nextFrame <= frame) this.do(this.#entries.shift()!.command);
  }

  do(command: VoiceCommand): void {
    const instrument = this.#instrument;
    switch (command.type) {
      case "set_synthetic_source":
        instrument.setTone(command);
        break;
      case "note_on":
        instrument.playSample(command.layer);
        break;
      case "synth_note_on":
        instrument.playSynth(command.layer);
        break;
      case "note_off":
        this.#forgetNote("note_on", command.voiceId, command.voiceScope);
        instrument.endSample(command.voiceId, command.voiceScope);
        break;
      case "synth_note_off":
        this.#forgetNote("synth_note_on", command.voiceId, command.voiceScope);
        instrument.endSynth(command.voiceId, command.voiceScope);
        break;
    }
  }

  /**
   * Cancels the commands of a group, or all. Notes that have begun end now, since their note-offs are cancelled too.
   */
  clear(groupId?: string): void {
    const { cleared = [], kept = [] } = Object.groupBy(this.#entries, ({ command }) =>
      groupId === undefined || command.scheduleGroupId === groupId ? "cleared" : "kept",
    );
    this.#entries = kept;
    for (const { command } of cleared) {
      const isEnd = command.type === "set_synthetic_source" ? !command.enabled : command.type.endsWith("off");
      if (isEnd) this.do(command);
    }
  }

  /** Cancels a note that is let go before it has begun: it would never end. */
  #forgetNote(type: "note_on" | "synth_note_on", voiceId: number, scope = DEFAULT_SCOPE) {
    if (this.#entries.length === 0) return;
    this.#entries = this.#entries.filter(({ command }) => {
      const isNote = command.type === type && command.layer.voiceId === voiceId;
      return !isNote || (command.layer.voiceScope ?? DEFAULT_SCOPE) !== scope;
    });
  }
}
