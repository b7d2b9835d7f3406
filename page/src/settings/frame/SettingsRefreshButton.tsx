/*
 * A button that runs the refresh it finds in the context. Where nothing above provides one, it
 * shows nothing, so a section can ask for it on such a page too.
 */
import { createContext, useContext } from "react";
import { Button } from "../../ui/Button.tsx";
import { Icon } from "../../ui/Icon.tsx";

interface SettingsRefresh {
  /** Reads the account's data that the page shows. */
  readonly refresh: () => unknown;
  /**
   * Disables the button and spins its icon; what `refresh` returns isn't awaited.
   */
  readonly isRefreshing: boolean;
}

/** Whoever shows the settings page provides it. */
export const SettingsRefreshContext = createContext<SettingsRefresh | null>(null);

export function SettingsRefreshButton() {
  const context = useContext(SettingsRefreshContext);
  if (!context) return null;
  const { refresh, isRefreshing } = context;
  const name = "Refresh account data";
  return (
    <Button variant="ghost" title={name} aria-label={name} disabled={isRefreshing} onClick={() => void refresh()}>
      <Icon name="refresh-cw" size={14} className={isRefreshing ? "spin" : ""} />
      Refresh
    </Button>
  );
}
