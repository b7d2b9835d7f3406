import "./strictPage.ts";
import { desktopBridge } from "@corvane/page/desktop";
import { AgentThemeProvider, applyStoredTheme } from "@corvane/page/theme";
import { createRoot } from "react-dom/client";
import { StartPage } from "./StartPage.tsx";

// The studio waits for this answer before it ends. This page holds nothing that could get lost.
desktopBridge()?.onFlushPendingSync(() => {});
applyStoredTheme();
createRoot(document.getElementById("root")!).render(
  <AgentThemeProvider themeId="system" fontFamily="helvetica" chatFontSizePx={13} onThemeChange={() => {}}>
    <StartPage />
  </AgentThemeProvider>,
);
