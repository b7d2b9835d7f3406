import {
  type HeldAutomation,
  type PlaybackAutomationTarget,
  playbackAutomationTargetIdentityKey,
} from "@corvane/agent/audioEngine";
import { isOfSum } from "../../sampler/samplerMacros.ts";
import { type AutomationCurve, AutomationReader } from "../plan/automationCurve.ts";
import type { Transport } from "../transport.ts";
import { SHORTEST_GLIDE_MS } from "./fader.ts";

/** An automated parameter is set once in so many frames, and glides from one value to the next. */
export const AUTOMATION_FRAMES = 64;

/** Sets a parameter to a value in its own unit. Without a value, the one that was set by hand counts again. */
export type MoveParameter = (value: number | undefined) => void;

interface MovingParameter<Target> {
  readonly target: Target;
  readonly key: string;
  /** Null where only a hand moves it. */
  readonly reader: AutomationReader | null;
  held: HeldAutomation | undefined;
  readonly move: MoveParameter;
  /** The value that was set last. Undefined when it has to be set again. */
  value: number | undefined;
  /** True while automation has replaced the value that was set by hand. */
  isMoved: boolean;
}

/** Moves parameters along a plan's automation curves. */
export class Automation<Target extends PlaybackAutomationTarget = PlaybackAutomationTarget> {
  /** How far the sound is behind the transport where it comes to the fader. */
  latencyFrames = 0;
  #parameters: readonly MovingParameter<Target>[] = [];
  readonly #faderFrames: number;

  constructor(sampleRate: number) {
    this.#faderFrames = Math.ceil((SHORTEST_GLIDE_MS / 1000) * sampleRate) + AUTOMATION_FRAMES;
  }

  get isActive(): boolean {
    return this.#parameters.length > 0;
  }

  /** Changes over to other curves, and returns the targets that no curve moves any longer. */
  setCurves(
    curves: readonly { readonly target: Target; readonly curve: AutomationCurve }[],
    moverOf: (target: Target) => MoveParameter,
  ): Target[] {
    const parameters = curves.map(({ target, curve }) =>
      this.#parameterOf(target, new AutomationReader(curve), moverOf),
    );
    for (const { target, key, held } of this.#parameters) {
      const isCurved = parameters.some((parameter) => parameter.key === key);
      if (held !== undefined && held !== "own" && !isCurved) parameters.push(this.#parameterOf(target, null, moverOf));
    }
    const released = this.#parameters.filter(({ key }) => parameters.every((parameter) => parameter.key !== key));
    this.#parameters = parameters;
    for (const { move } of released) move(undefined);
    return released.map(({ target }) => target);
  }

  moveTo(frame: number, transport?: Transport): void {
    for (const parameter of this.#parameters) {
      const ahead = this.#framesAhead(parameter.target);
      // Near a loop's end, that lies behind its start already.
      const value = heardValue(parameter, transport?.frameAfter(frame, ahead) ?? frame + ahead);
      const isMoved = value !== undefined;
      if (value === parameter.value && isMoved === parameter.isMoved) continue;
      parameter.value = value;
      parameter.isMoved = isMoved;
      parameter.move(value);
    }
  }

  /**
   * Nearly all set out early, to be there in time: a hit on the beat on which a level is turned down, or a filter closes,
   * would still be heard. What shapes each new note of an instrument is that of all notes that begin until it is set
   * again: a note keeps the attack with which it begins.
   */
  #framesAhead(target: PlaybackAutomationTarget): number {
    const { kind } = target;
    const isBehindEffects =
      kind === "track" || kind === "master" || (kind === "effect" && target.param === "sendLevel");
    if (isBehindEffects) return Math.max(0, this.#faderFrames - this.latencyFrames);
    return kind === "instrument" && !isOfSum(target.param) ? AUTOMATION_FRAMES - 1 : this.#faderFrames;
  }

  /** Sets all parameters again, since the effects that they belong to may have been replaced. */
  repeat(): void {
    for (const parameter of this.#parameters) parameter.value = undefined;
  }

  /** Puts a value in place of a parameter's curve while the song plays. Without a value, the curve counts again. */
  hold(target: Target, value: HeldAutomation | undefined, moverOf: (target: Target) => MoveParameter): void {
    const key = playbackAutomationTargetIdentityKey(target);
    const known = this.#parameters.find((parameter) => parameter.key === key);
    const parameter = known ?? this.#parameterOf(target, null, moverOf);
    if (!known) this.#parameters = [...this.#parameters, parameter];
    parameter.held = value;
  }

  /** What was held stays where it is until the next start. */
  endHolds(isMeant: (target: Target) => boolean = () => true): void {
    for (const parameter of this.#parameters) if (isMeant(parameter.target)) parameter.held = undefined;
  }

  /** Lets go of parameters that are set by hand while the transport stands still, so that the change is heard. */
  letGo(isMeant: (target: Target) => boolean): void {
    for (const parameter of this.#parameters) {
      if (!parameter.isMoved || !isMeant(parameter.target)) continue;
      parameter.value = undefined;
      parameter.isMoved = false;
      parameter.move(undefined);
    }
  }

  /** It goes on as it was moved before. */
  #parameterOf(
    target: Target,
    reader: AutomationReader | null,
    moverOf: (target: Target) => MoveParameter,
  ): MovingParameter<Target> {
    const key = playbackAutomationTargetIdentityKey(target);
    const before = this.#parameters.find((parameter) => parameter.key === key);
    const { held, isMoved = false } = before ?? {};
    return { target, key, reader, held, move: moverOf(target), value: undefined, isMoved };
  }
}

/** Undefined where the value that was set by hand counts. */
function heardValue({ held, reader }: Pick<MovingParameter<unknown>, "held" | "reader">, frame: number) {
  if (held === "own") return undefined;
  if (typeof held === "number") return held;
  return reader ? reader.valueAt(frame) : held?.untilPlanned;
}
