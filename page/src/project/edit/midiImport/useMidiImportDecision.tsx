import { type ReactNode, useEffect, useState } from "react";
import type {
  MidiImportDecision,
  MidiImportDestinationPreference,
  MidiImportPrompt,
  MidiImportSplitPreference,
} from "./decideMidiImport.ts";
import { type MidiImportAnswer, MidiImportDialog, type MidiImportDialogRequest } from "./MidiImportDialog.tsx";

/** What the user doesn't want to be asked again. */
export interface RememberedMidiImport {
  readonly midi_import_destination?: MidiImportDestinationPreference;
  readonly midi_import_split?: MidiImportSplitPreference;
}

export interface MidiImportDecisionOptions {
  readonly onRemember?: (settings: RememberedMidiImport) => void;
}

interface OpenDialog {
  readonly key: string;
  readonly request: MidiImportDialogRequest;
  readonly answer: (answer: MidiImportAnswer | null) => void;
}

/** Asks about a MIDI file what is still to be asked. The view shows `dialog`. */
export function useMidiImportDecision({ onRemember }: MidiImportDecisionOptions): {
  /** Null when the user cancels. */
  readonly decide: (prompt: MidiImportPrompt, request: MidiImportDialogRequest) => Promise<MidiImportDecision | null>;
  readonly dialog: ReactNode;
} {
  const [shown, setShown] = useState<OpenDialog | null>(null);
  const [questions] = useState(() => createQuestions(setShown));
  useEffect(() => questions.attach(), [questions]);

  async function decide(prompt: MidiImportPrompt, request: MidiImportDialogRequest) {
    const { destination, applyFileTiming, split, askDestination, askTiming, askSplit } = prompt;
    const isAsked = (askDestination || askTiming || askSplit) && questions.canAsk();
    if (!isAsked) return { destination, applyFileTiming, split };
    const answer = await questions.ask(request);
    if (!answer) return null;
    const settings: RememberedMidiImport = {
      ...(askDestination && answer.destination && { midi_import_destination: answer.destination }),
      ...(askSplit && { midi_import_split: answer.split ? "split" : "merge" }),
    };
    if (answer.remember && Object.keys(settings).length > 0) onRemember?.(settings);
    return {
      destination: (askDestination && answer.destination) || destination,
      applyFileTiming: askTiming ? answer.applyFileTiming : applyFileTiming,
      split: askSplit ? answer.split : split,
    };
  }

  const dialog = shown && (
    <MidiImportDialog
      key={shown.key}
      request={shown.request}
      onCancel={() => shown.answer(null)}
      onChoose={shown.answer}
    />
  );
  return { decide, dialog };
}

/** One question at a time: the next one cancels it, and so does the view when it goes. */
function createQuestions(show: (dialog: OpenDialog | null) => void) {
  let open: OpenDialog | null = null;
  let isInView = false;
  const cancel = () => open?.answer(null);
  return {
    attach() {
      isInView = true;
      return () => {
        isInView = false;
        cancel();
      };
    },
    /** Not when the user has gone elsewhere while the file was read: nobody would ever answer. */
    canAsk: () => isInView,
    ask(request: MidiImportDialogRequest): Promise<MidiImportAnswer | null> {
      cancel();
      return new Promise((resolve) => {
        open = {
          key: crypto.randomUUID(),
          request,
          answer(answer) {
            open = null;
            show(null);
            resolve(answer);
          },
        };
        show(open);
      });
    },
  };
}
