import "../values.css";
import type { ComponentProps, ReactNode } from "react";

type SampleDropState = "idle" | "accept" | "reject";

interface SampleWellProps {
  /** The sample's waveform. */
  readonly children: ReactNode;
  readonly enabled?: boolean;
  readonly height?: number;
  readonly testId?: string;
  readonly error?: string | null;
  readonly dropState?: SampleDropState;
  /** Make the well a place for files. */
  readonly dropProps?: Pick<ComponentProps<"div">, "onDragEnter" | "onDragOver" | "onDragLeave" | "onDrop">;
}

const DROP_MESSAGES = { idle: undefined, accept: "Drop to load sample", reject: "Drop an audio file" } as const;

/** The sample that an oscillator plays, which a file dropped here replaces. */
export function SampleWell(props: SampleWellProps) {
  const { children, enabled = true, height = 84, testId, error, dropState = "idle", dropProps } = props;
  const message = DROP_MESSAGES[dropState] ?? error;
  return (
    <div
      {...dropProps}
      className="sample-well"
      data-testid={testId}
      data-drop-state={dropState}
      data-error={error ? "true" : undefined}
      aria-disabled={!enabled || undefined}
      style={{ height }}
    >
      <div className={message ? "dimmed" : undefined}>{error ? null : children}</div>
      {message && (
        <p role={dropState === "idle" ? "alert" : undefined} className={dropState === "idle" ? "error" : undefined}>
          {message}
        </p>
      )}
    </div>
  );
}

/** The same waveform as the sign of an instrument. */
export const SampleThumbnail = ({ children }: { children: ReactNode }) => (
  <span className="sample-thumbnail">{children}</span>
);
