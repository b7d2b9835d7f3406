import "./values.css";
import type { ReactNode } from "react";
import { wellSurfaceStyle } from "./deviceCard.ts";

/** A row of equal cells under a picture or another row. */
export function ControlBar({ children, testId }: { children: ReactNode; testId?: string }) {
  return (
    <div className="cells ruled" data-testid={testId}>
      {children}
    </div>
  );
}

export const ControlCell = ({ children }: { children: ReactNode }) => <div>{children}</div>;

/** Holds the picture and the controls of one part of an instrument, and takes the room that is left. */
export function ModuleSurface({ children }: { children: ReactNode }) {
  return (
    <div className="module" style={wellSurfaceStyle("module")}>
      {children}
    </div>
  );
}
