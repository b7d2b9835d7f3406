import { useState } from "react";
import { type InstrumentSound, isInstrumentSourceModified } from "../../music/index.ts";
import { isQuestionSkipped, skipQuestion } from "../storedAnswers.ts";

const SKIP_CONFIRM_KEY = "ravo:skip-instrument-source-reset-confirm";

/** Puts an instrument back to its first sound, and asks before that loses something. */
export function useResetPresetFlow({ onReset, ...sound }: InstrumentSound & { readonly onReset: () => void }) {
  const [isConfirmOpen, setConfirmOpen] = useState(false);
  return {
    isConfirmOpen,
    requestReset() {
      if (isInstrumentSourceModified(sound) && !isQuestionSkipped(SKIP_CONFIRM_KEY)) setConfirmOpen(true);
      else onReset();
    },
    confirmReset(isNeverAskedAgain: boolean) {
      if (isNeverAskedAgain) skipQuestion(SKIP_CONFIRM_KEY);
      setConfirmOpen(false);
      onReset();
    },
    cancelReset: () => setConfirmOpen(false),
  };
}
