import { type AgentThemeDefinition, getAgentTheme, rgbText } from "./agentThemes.ts";

/** Three clips on the canvas: their track colour, and their width and indent in percent. */
const CLIPS = [
  { color: 1, width: 62, indent: 6 },
  { color: 2, width: 44, indent: 24 },
  { color: 3, width: 70, indent: 14 },
];

/** The studio in small, in the theme's own colours. */
export function ThemePreview({ theme }: { theme: AgentThemeDefinition }) {
  const { tokens, trackColors } = theme;
  const ink = tokens["--agent-core-ink"];
  return (
    <span
      aria-hidden="true"
      className="theme-preview"
      style={{ background: tokens["--agent-core-chrome"], color: ink }}
    >
      <span className="sidebar" style={{ background: tokens["--agent-core-sidebar"] }}>
        {[0.55, 0.25, 0.25].map((opacity, index) => (
          <i key={index} style={{ background: ink, opacity }} />
        ))}
      </span>
      <span className="canvas" style={{ background: tokens["--agent-core-canvas"] }}>
        {CLIPS.map(({ color, width, indent }) => (
          <i
            key={color}
            style={{ background: rgbText(trackColors[color]!), width: `${width}%`, marginLeft: `${indent}%` }}
          />
        ))}
      </span>
    </span>
  );
}

/** Dark on the left and light on the right of a slanted divide. */
export function SystemThemePreview() {
  return (
    <span aria-hidden="true" className="system-theme-preview">
      <ThemePreview theme={getAgentTheme("studio")} />
      <ThemePreview theme={getAgentTheme("paper")} />
    </span>
  );
}
