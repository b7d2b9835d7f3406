import type { ReactNode } from "react";
import { createPortal } from "react-dom";
import { useAgentTheme } from "../../theme/AgentThemeProvider.tsx";

/** Draws into the page's body, where nothing clips or covers it, in the colours that the view around it has. */
export function ThemedPortal({ children }: { children?: ReactNode }) {
  const { base, effectiveThemeId } = useAgentTheme();
  if (typeof document === "undefined") return null;
  return createPortal(
    <div data-agent-theme={base} data-agent-theme-id={effectiveThemeId}>
      {children}
    </div>,
    document.body,
  );
}
