import type { ReactNode } from "react";
import "./transportBar.css";

interface ReservedWidthNumberProps {
  /** The widest text that it will have to hold. */
  readonly reserve: string;
  readonly align?: "start" | "end";
  readonly className?: string;
  readonly children: ReactNode;
}

/** A figure that changes without moving what stands beside it. */
export function ReservedWidthNumber({ reserve, align = "start", className = "", children }: ReservedWidthNumberProps) {
  return (
    <span className={`reserved num ${align} ${className}`}>
      <span aria-hidden="true">{reserve}</span>
      <span className="quick-text">{children}</span>
    </span>
  );
}
