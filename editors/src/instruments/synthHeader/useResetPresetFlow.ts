/*
 * Decides whether a reset has to be asked about, and holds whether the question is open.
 * requestReset calls onReset at once if the sound is unmodified or the user has turned the
 * question off; otherwise it waits for confirmReset or cancelReset.
 */
import { SKIPPED_QUESTION_KEYS } from "@corvane/page/settings";
import { useState } from "react";
import { type InstrumentSound, isInstrumentSourceModified } from "../../music/index.ts";
import { isQuestionSkipped, skipQuestion } from "../storedAnswers.ts";

/** Puts an instrument back to its first sound, and asks before that loses something. */
export function useResetPresetFlow({ onReset, ...sound }: InstrumentSound & { readonly onReset: () => void }) {
  const [isConfirmOpen, setConfirmOpen] = useState(false);
  return {
    isConfirmOpen,
    requestReset() {
      if (isInstrumentSourceModified(sound) && !isQuestionSkipped(SKIPPED_QUESTION_KEYS.presetReset))
        setConfirmOpen(true);
      else onReset();
    },
    confirmReset(isNeverAskedAgain: boolean) {
      // The wish is stored just on a confirm; cancelling leaves the question on.
      if (isNeverAskedAgain) skipQuestion(SKIPPED_QUESTION_KEYS.presetReset);
      setConfirmOpen(false);
      onReset();
    },
    cancelReset: () => setConfirmOpen(false),
  };
}
