import type { ReactNode, Ref } from "react";
import type { CardPlace } from "./placeFloatingCard.ts";

type StatusTone = "muted" | "secondary" | "accent" | "success" | "error";

export interface StatusDetailsCardProps {
  readonly id: string;
  /** What the card is about. */
  readonly label: string;
  readonly status: string;
  readonly statusTone?: StatusTone;
  readonly heading: string;
  readonly headingSuffix?: string;
  readonly detail: ReactNode;
  readonly align: "left" | "right";
  /** Where a card stands that floats over the page; the others stand over their chip. */
  readonly place?: CardPlace;
  readonly children?: ReactNode;
  readonly ref?: Ref<HTMLDivElement>;
}

/** What a chip of the bars tells when it is pressed. */
export function StatusDetailsCard(props: StatusDetailsCardProps) {
  const {
    id,
    label,
    status,
    statusTone = "muted",
    heading,
    headingSuffix,
    detail,
    align,
    place,
    children,
    ref,
  } = props;
  const isSaidTwice = status === heading;
  return (
    <div
      ref={ref}
      id={id}
      role="dialog"
      aria-label={`${label} details`}
      tabIndex={-1}
      className={`agent-pop-in float status-card ${place ? "popup" : `anchored ${align}`}`}
      style={place}
    >
      {headingSuffix === undefined && (
        <div className="status-card-top">
          <span className="label cut grow" title={label}>
            {label}
          </span>
          {!isSaidTwice && <span className={`tone ${statusTone}`}>{status}</span>}
        </div>
      )}
      <h2 className={`strong ${isSaidTwice && statusTone === "error" ? "tone error" : ""}`}>
        {heading}
        {headingSuffix !== undefined && <span className={`tone ${statusTone}`}> — {headingSuffix}</span>}
      </h2>
      <p>{detail}</p>
      {children}
    </div>
  );
}
