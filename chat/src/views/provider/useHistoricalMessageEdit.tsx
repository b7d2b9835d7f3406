/*
 * Ties the editor for earlier messages to React. The editor keeps its state in a store outside
 * React; the hook subscribes to that store and reshapes it, with the editor's methods, into the
 * `editing` object. While the store holds `asked` or `conflict`, the matching dialog is rendered,
 * and its buttons lead back to the editor.
 */
import { useLatest } from "@corvane/page/ui";
import { type ReactNode, useMemo } from "react";
import { useStore } from "zustand";
import { ForceRevertDialog } from "./ForceRevertDialog.tsx";
import { HistoricalMessageEditDialog } from "./HistoricalMessageEditDialog.tsx";
import { createHistoricalMessageEditor, type HistoricalEditPorts } from "./historicalMessageEdit.ts";

export interface HistoricalMessageEditing {
  readonly canEditHistoricalMessages: boolean;
  readonly editingHistoricalMessageId: string | null;
  readonly historicalMessageEditBusy: boolean;
  readonly historicalMessageEditError: string | null;
  startHistoricalMessageEdit(messageId: string): void;
  cancelHistoricalMessageEdit(): void;
  submitHistoricalMessageEdit(messageId: string, text: string): Promise<void>;
}

interface HistoricalMessageEditOptions extends HistoricalEditPorts {
  /** Whether the open chat is kept on this device. */
  readonly enabled: boolean;
  readonly isAssistantBusy: boolean;
}

export function useHistoricalMessageEdit(options: HistoricalMessageEditOptions): {
  readonly editing: HistoricalMessageEditing;
  readonly historicalMessageEditDialogs: ReactNode;
} {
  const { registry, enabled, isAssistantBusy } = options;
  const latest = useLatest(options);
  // Depends on the registry and the holder alone, not on the options, which may be a new object
  // with each render. A new editor brings its own store, so an edit under way could get lost.
  const editor = useMemo(
    () =>
      createHistoricalMessageEditor({
        registry,
        // Each port looks into `latest.current` when it is called, so a long-lived editor works
        // with the options of the newest render instead of those it was created with.
        turns: () => latest.current.turns(),
        settings: () => latest.current.settings(),
        updateUserSettings: (patch) => latest.current.updateUserSettings(patch),
        sendPreparedMessage: (...prepared) => latest.current.sendPreparedMessage(...prepared),
      }),
    [registry, latest],
  );
  const { editingMessageId, isBusy, error, asked, conflict } = useStore(editor.state);
  const canEdit = enabled && !isAssistantBusy;
  // Keeps its identity until one of the listed values changes. The editor's methods are handed out
  // detached, so they must work without `this`.
  const editing = useMemo(
    () => ({
      canEditHistoricalMessages: canEdit,
      editingHistoricalMessageId: editingMessageId,
      historicalMessageEditBusy: isBusy,
      historicalMessageEditError: error,
      startHistoricalMessageEdit: editor.start,
      cancelHistoricalMessageEdit: editor.cancel,
      submitHistoricalMessageEdit: editor.submit,
    }),
    [editor, canEdit, editingMessageId, isBusy, error],
  );
  const historicalMessageEditDialogs: ReactNode = (
    <>
      {asked && <HistoricalMessageEditDialog onCancel={editor.closeChoice} onChoose={editor.choose} />}
      {conflict && (
        <ForceRevertDialog entities={conflict.entities} onCancel={editor.closeConflict} onForce={editor.force} />
      )}
    </>
  );
  return { editing, historicalMessageEditDialogs };
}
