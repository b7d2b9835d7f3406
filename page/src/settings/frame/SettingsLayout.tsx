import "./settings.css";
import { createContext, type ReactNode, useContext } from "react";
import { createPortal } from "react-dom";

/** A place in the workspace's sidebar for the page that is shown; none while that sidebar is closed. */
export const SettingsSidebarSlot = createContext<HTMLElement | null>(null);

interface SettingsLayoutProps {
  readonly sidebar: ReactNode;
  readonly children?: ReactNode;
}

/** A page with a navigation of its own. */
export function SettingsLayout({ sidebar, children }: SettingsLayoutProps) {
  const slot = useContext(SettingsSidebarSlot);
  const content = (
    <div className="settings-panel">
      <div className="settings-scroll scroll" data-page-keys="">
        <div className="settings-column">{children}</div>
      </div>
    </div>
  );
  if (!slot) {
    return (
      <div className="settings-page with-sidebar">
        <div className="settings-own-sidebar scroll">{sidebar}</div>
        {content}
      </div>
    );
  }
  return (
    <div className="settings-page">
      {createPortal(sidebar, slot)}
      <header className="settings-caption" data-desktop-caption-inset />
      {content}
    </div>
  );
}
