import "./inspectorPanel.css";
import type { ReactNode } from "react";

/** A share of the window, as wide as its fields need at least. */
export const INSPECTOR_PANEL_WIDTH = "clamp(176px, 15vw, 208px)";

interface InspectorPanelProps {
  readonly label: string;
  readonly header: ReactNode;
  /** Sections. */
  readonly children?: ReactNode;
}

/** Stands beside the editor whose clip it shows. */
export function InspectorPanel({ label, header, children }: InspectorPanelProps) {
  return (
    <aside aria-label={label} className="inspector-panel" style={{ width: INSPECTOR_PANEL_WIDTH }}>
      {header}
      <div className="inspector-panel-body scroll">{children}</div>
    </aside>
  );
}

interface InspectorPanelHeaderProps {
  readonly title: string;
  readonly subtitle: string;
  /** Its tooltip. */
  readonly hint: string;
}

export function InspectorPanelHeader({ title, subtitle, hint }: InspectorPanelHeaderProps) {
  return (
    <header className="inspector-panel-header" title={hint}>
      <h2 className="cut strong">{title}</h2>
      <div className="cut label">{subtitle}</div>
    </header>
  );
}

/** Under a section: what came of the last action. */
export const InspectorStatusNote = ({ children }: { children?: ReactNode }) => (
  <p role="status" className="inspector-status-note">
    {children}
  </p>
);
