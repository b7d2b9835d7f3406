import { AgentThemeProvider, readThemePreference } from "@corvane/page/theme";
import type { ReactNode } from "react";

/** The theme of the last start, for screens that stand without the user's settings. */
export const StoredTheme = ({ children }: { children: ReactNode }) => (
  <AgentThemeProvider
    themeId={readThemePreference() ?? "system"}
    fontFamily="helvetica"
    chatFontSizePx={13}
    onThemeChange={() => {}}
  >
    {children}
  </AgentThemeProvider>
);
