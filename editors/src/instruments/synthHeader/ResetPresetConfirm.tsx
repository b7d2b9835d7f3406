/*
 * Words the question asked before a device's preset is reset, and hands the open state and both
 * answers straight to SkippableConfirm. A caller's description replaces the default text, which
 * writes the device name in lower case: "Synth" becomes "the synth preset".
 */
import { SkippableConfirm } from "../SkippableConfirm.tsx";

interface ResetPresetConfirmProps {
  readonly deviceName: string;
  readonly open: boolean;
  readonly onConfirm: (isNeverAskedAgain: boolean) => void;
  readonly onCancel: () => void;
  readonly description?: string;
}

export function ResetPresetConfirm({ deviceName, description, ...question }: ResetPresetConfirmProps) {
  return (
    <SkippableConfirm
      {...question}
      titleId="instrument-source-reset-confirm-title"
      title="Reset preset?"
      description={
        description ??
        `This will reset the ${deviceName.toLowerCase()} preset to its initial state. Your changes will be discarded.`
      }
      confirmLabel="Reset"
      isDestructive
    />
  );
}
