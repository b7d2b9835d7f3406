import { type PlaybackAutomationTarget, playbackAutomationTargetIdentityKey } from "@corvane/agent/audioEngine";
import { type AutomationCurve, AutomationReader } from "../plan/automationCurve.ts";

/** A parameter is moved once in so many frames, and glides from one value to the next. */
export const AUTOMATION_FRAMES = 64;

/** Takes a value in the parameter's unit. Without one, what was set by hand holds again. */
export type MoveParameter = (value: number | undefined) => void;

interface MovingParameter<Target> {
  readonly target: Target;
  readonly key: string;
  readonly reader: AutomationReader;
  readonly move: MoveParameter;
  /** Undefined when it has to be moved again. */
  value: number | undefined;
  /** What was set by hand doesn't hold. */
  isMoved: boolean;
}

/** Moves parameters as a plan wants it. */
export class Automation<Target extends PlaybackAutomationTarget = PlaybackAutomationTarget> {
  #parameters: readonly MovingParameter<Target>[] = [];

  get isActive(): boolean {
    return this.#parameters.length > 0;
  }

  /** The answer is what no curve moves any longer. */
  setCurves(
    curves: readonly { readonly target: Target; readonly curve: AutomationCurve }[],
    moverOf: (target: Target) => MoveParameter,
  ): Target[] {
    const parameters = curves.map(({ target, curve }) => {
      const key = playbackAutomationTargetIdentityKey(target);
      const isMoved = this.#parameters.some((before) => before.key === key && before.isMoved);
      return { target, key, reader: new AutomationReader(curve), move: moverOf(target), value: undefined, isMoved };
    });
    const released = this.#parameters.filter(({ key }) => parameters.every((parameter) => parameter.key !== key));
    this.#parameters = parameters;
    for (const { move } of released) move(undefined);
    return released.map(({ target }) => target);
  }

  moveTo(frame: number): void {
    for (const parameter of this.#parameters) {
      const value = parameter.reader.valueAt(frame);
      if (value === parameter.value) continue;
      parameter.value = value;
      parameter.isMoved = true;
      parameter.move(value);
    }
  }

  /** Moves everything again, since what was moved may have been replaced. */
  repeat(): void {
    for (const parameter of this.#parameters) parameter.value = undefined;
  }

  /** Whoever sets a parameter by hand while the transport stands still wants to hear it. */
  letGo(isMeant: (target: Target) => boolean): void {
    for (const parameter of this.#parameters) {
      if (!parameter.isMoved || !isMeant(parameter.target)) continue;
      parameter.value = undefined;
      parameter.isMoved = false;
      parameter.move(undefined);
    }
  }
}
