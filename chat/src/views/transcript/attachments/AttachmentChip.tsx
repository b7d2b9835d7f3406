/*
 * Draws an attached file as a chip: a spinner or an icon, the name, and whatever else its props
 * ask for. The tooltip repeats the name in full together with the detail and the note on
 * listening, so it stays readable where the chip has to cut the name.
 */
import { Icon, IconButton, type IconName, Spinner } from "@corvane/page/ui";

export type AttachmentChipIcon = "preparing" | "unknown" | "error" | "midi" | "audio";

/**
 * "preparing" shows the spinner and so has no icon here. Any other kind added to the type must get
 * an entry, or this doesn't compile.
 */
const ICONS: Readonly<Record<Exclude<AttachmentChipIcon, "preparing">, IconName>> = {
  unknown: "file-question-mark",
  error: "circle-alert",
  midi: "file-music",
  audio: "file-audio",
};

const CAN_LISTEN = "This model can listen to the audio";

interface AttachmentChipProps {
  readonly fileName: string;
  readonly detail?: string;
  readonly icon: AttachmentChipIcon;
  readonly tone?: "normal" | "muted" | "error";
  readonly testId?: string;
  readonly dataAttributes?: Readonly<Record<`data-${string}`, string>>;
  readonly canListen?: boolean;
  /**
   * Without it, the chip has no remove button.
   */
  readonly onRemove?: () => void;
}

export function AttachmentChip({ fileName, detail, icon, tone = "normal", ...rest }: AttachmentChipProps) {
  const { testId, dataAttributes, canListen = false, onRemove } = rest;
  // The filter drops a missing detail and a false `canListen`, so no stray separators appear:
  // "take.wav · 1:05", or just "take.wav".
  return (
    <span
      className={`attachment-chip ${tone}`}
      title={[fileName, detail, canListen && CAN_LISTEN].filter(Boolean).join(" · ")}
      data-testid={testId}
      data-listening={canListen ? "yes" : undefined}
      {...dataAttributes}
    >
      {icon === "preparing" ? <Spinner /> : <Icon name={ICONS[icon]} size={14} />}
      <span className="cut">{fileName}</span>
      {canListen && (
        <span role="img" aria-label={CAN_LISTEN} data-testid="attachment-chip-listening">
          <Icon name="headphones" size={14} />
        </span>
      )}
      {detail && <span className="attachment-detail">{detail}</span>}
      {onRemove && <IconButton icon="x" size="row" label={`Remove ${fileName}`} onClick={onRemove} />}
    </span>
  );
}
