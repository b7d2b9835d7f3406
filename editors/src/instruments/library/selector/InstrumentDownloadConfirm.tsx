/*
 * Asks whether an instrument that isn't downloaded yet should be fetched and used on the track,
 * and hands the answer to the caller.
 */
import { SkippableConfirm } from "../../SkippableConfirm.tsx";

interface InstrumentDownloadConfirmProps {
  /** None while nothing is asked. */
  readonly displayName: string | undefined;
  readonly onConfirm: (isNeverAskedAgain: boolean) => void;
  readonly onCancel: () => void;
}

/**
 * The dialog is open as long as displayName is defined, so an empty name would open it too.
 */
export function InstrumentDownloadConfirm({ displayName, onConfirm, onCancel }: InstrumentDownloadConfirmProps) {
  return (
    <SkippableConfirm
      open={displayName !== undefined}
      titleId="instrument-download-confirm-title"
      title="Download instrument?"
      description={`${displayName} isn't downloaded yet. Download and use it on this track?`}
      confirmLabel="Download"
      onConfirm={onConfirm}
      onCancel={onCancel}
    />
  );
}
