import { type HistoryGesture, type HistoryPlace, reserveHistoryPlace } from "@corvane/page/project/core";
import { useEffect, useRef, useState } from "react";
import { countImport, countPickedImport, tellOfReading } from "../import/importSession.ts";
import { useImportNotifier } from "../import/useImportNotifier.ts";
import {
  discardImportedSamples,
  type ImportedSample,
  importSampleFiles,
  pickAndImportSample,
  type SampleImportOutcome,
} from "./importSampleFiles.ts";
import { beginSoundChoice } from "./soundChoices.ts";
import type { DroppedSamples } from "./useSampleDrop.ts";

/** A target is a slot of the track's instrument: a drum pad, an oscillator, the sampler itself. */
interface SampleImportOptions<Target extends string | number> {
  readonly trackId: string;
  /** The one that was given when the samples were asked for is called, whatever track is shown when they arrive. */
  readonly assign: (target: Target, samples: readonly ImportedSample[], gesture?: HistoryGesture) => unknown;
  /** Says which sample the slot has. An error belongs to the sample that was there when it happened. */
  readonly sampleKey: (target: Target) => unknown;
  readonly skippedMessage: (names: readonly string[]) => string | null;
  /** One when absent. */
  readonly maxFiles?: (target: Target) => number;
}

export interface SampleImport<Target> {
  readonly errors: ReadonlyMap<Target, string>;
  dropSamples(target: Target, dropped: DroppedSamples): Promise<void>;
  chooseFile(target: Target): Promise<void>;
  clearError(target: Target): void;
}

interface SlotError {
  readonly message: string;
  readonly trackId: string;
  readonly sampleKey: unknown;
}

/** Gives samples to the slots of an instrument, one import at a time: what is asked for while one runs is refused. */
export function useSampleImport<Target extends string | number>({
  trackId,
  assign,
  sampleKey,
  skippedMessage,
  maxFiles = () => 1,
}: SampleImportOptions<Target>): SampleImport<Target> {
  const [errors, setErrors] = useState<ReadonlyMap<Target, SlotError>>(new Map());
  const notify = useImportNotifier("sample import");
  const isBusy = useRef(false);

  const valid = new Map(
    [...errors].filter(([target, error]) => error.trackId === trackId && error.sampleKey === sampleKey(target)),
  );
  if (valid.size < errors.size) setErrors(valid);

  // It stands where the slot's sound is drawn, which plays on: it is gone as soon as the user does anything else.
  useEffect(() => {
    if (errors.size === 0) return;
    const forget = new AbortController();
    const clear = () => setErrors(new Map());
    for (const type of ["pointerdown", "keydown"]) {
      addEventListener(type, clear, { capture: true, signal: forget.signal });
    }
    return () => forget.abort();
  }, [errors]);

  const clearError = (target: Target) => setErrors((known) => new Map([...known].filter(([each]) => each !== target)));

  async function run(target: Target, importSamples: (onTaken: () => void) => Promise<SampleImportOutcome>) {
    if (isBusy.current) return;
    isBusy.current = true;
    const fail = (message: string) => {
      setErrors((known) => new Map(known).set(target, { message, trackId, sampleKey: sampleKey(target) }));
      notify(message);
    };
    const choice = beginSoundChoice(trackId, String(target));
    let place = null as HistoryPlace | null;
    try {
      const outcome = await importSamples(() => {
        place = reserveHistoryPlace("device");
      });
      if (outcome.status !== "imported" || outcome.samples.length === 0) {
        choice.withdraw();
        if (outcome.status === "failed") fail(outcome.message);
        return;
      }
      const { samples } = outcome;
      if (!choice.settle()) return discardImportedSamples(samples);
      clearError(target);
      try {
        await assign(target, samples, place?.gesture);
      } catch {
        discardImportedSamples(samples);
        return fail("The sample couldn't be added.");
      }
      outcome.warnings.forEach(notify);
    } finally {
      place?.release();
      isBusy.current = false;
    }
  }

  return {
    errors: new Map(Array.from(valid, ([target, { message }]) => [target, message])),
    async dropSamples(target, { files, skipped }) {
      const count = Math.max(1, maxFiles(target));
      const taken = files.slice(0, count);
      if (taken.length === 0) return;
      if (isBusy.current) return notify("Another sample is still being added. Drop this one again when it is there.");
      const message = skippedMessage([...files.slice(count).map(({ name }) => name), ...skipped]);
      if (message) notify(message);
      const importTaken = (onTaken: () => void) => {
        onTaken();
        return importSampleFiles(taken.map(({ source }) => source)).finally(tellOfReading());
      };
      await countImport(run(target, importTaken));
    },
    chooseFile: (target) =>
      countPickedImport((onPicked) =>
        run(target, (onTaken) =>
          pickAndImportSample(() => {
            onTaken();
            onPicked();
          }),
        ),
      ),
    clearError,
  };
}
