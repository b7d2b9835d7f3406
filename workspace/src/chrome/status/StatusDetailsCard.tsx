import { type ReactNode, type Ref, useLayoutEffect, useRef } from "react";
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
  const anchored = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => keepNoticesOff(anchored.current));
  return (
    <div
      ref={ref ?? anchored}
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

const GAP_PX = 8;

/** They come up in the same corner, and then stand above the card. */
function keepNoticesOff(card: HTMLElement | null): (() => void) | undefined {
  if (!card) return undefined;
  const { style } = document.documentElement;
  style.setProperty("--status-card-room", `${card.offsetHeight + GAP_PX}px`);
  return () => void style.removeProperty("--status-card-room");
}
