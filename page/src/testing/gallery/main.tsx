// Every control in every state, to look at: npx vite page/src/testing/gallery --config workspace/vite.config.ts
// The address chooses the theme: #paper, #high-contrast-dark …
import "./gallery.css";
import { resolveTheme, type ThemePreference } from "@corvane/agent";
import { type ReactNode, useState } from "react";
import { createRoot } from "react-dom/client";
import { AgentThemeProvider, applyStoredTheme, ThemePicker, trackStyle } from "../../theme/index.ts";
import { HoverTooltipLayer } from "../../ui/index.ts";
import { Buttons, Choices, Fields, IconButtons, Rows, Settings, Toggles, Waiting } from "./controls.tsx";
import { Dialogs, Menus, Notices } from "./floating.tsx";
import { Gestures, Playhead } from "./motion.tsx";
import { AnchoredPopup, EmptyTab, Inspector, InstrumentValues, ModMatrix, RackValues } from "./valueControls.tsx";
import { Faders, ValueLooks } from "./values.tsx";

// Runs once while the module loads, before the render at the end, so what it applies comes before
// the components draw for the first time.
applyStoredTheme();

/**
 * The title is both the visible heading and the accessible name, which makes the section a region
 * that can be found by that name. Titles should therefore stay distinct. Without `wide` the class
 * is empty.
 */
export function Section({ title, wide, children }: { title: string; wide?: boolean; children: ReactNode }) {
  return (
    <section className={wide ? "wide" : ""} aria-label={title}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

/**
 * Holds the theme for the whole page: the provider gets it as `themeId` and hands changes back
 * through `onThemeChange`. `main` carries track index 2, the same one the rack values use for
 * their accent. One tooltip layer stands beside `main` and serves all sections.
 */
function Gallery() {
  // "#paper" loses its first character and gives "paper"; an address without a hash falls back to
  // "studio". Only the first render uses the result, so a later change of the hash does not switch
  // the theme.
  const [theme, setTheme] = useState<ThemePreference>(resolveTheme(location.hash.slice(1) || "studio"));
  return (
    <AgentThemeProvider themeId={theme} fontFamily="helvetica" chatFontSizePx={13} onThemeChange={setTheme}>
      <main className="gallery" style={trackStyle(2)}>
        <Section title="Buttons" wide>
          <Buttons />
        </Section>
        <Section title="Icon buttons" wide>
          <IconButtons />
        </Section>
        <Section title="Choose one">
          <Choices />
        </Section>
        <Section title="Fields">
          <Fields />
        </Section>
        <Section title="Switches, boxes, sliders">
          <Toggles />
        </Section>
        <Section title="Values you drag" wide>
          <ValueLooks />
        </Section>
        <Section title="Faders and meters" wide>
          <Faders />
        </Section>
        <Section title="Menu">
          <Menus />
        </Section>
        <Section title="Dialog">
          <Dialogs />
        </Section>
        <Section title="Notices">
          <Notices />
        </Section>
        <Section title="Rows and cards">
          <Rows />
        </Section>
        <Section title="Waiting">
          <Waiting />
        </Section>
        <Section title="Moving">
          <Gestures />
          <Playhead />
        </Section>
        <Section title="Settings: a card of rows" wide>
          <Settings />
        </Section>
        <Section title="Theme" wide>
          <ThemePicker />
        </Section>
        <Section title="Parameters of the rack">
          <RackValues />
          <AnchoredPopup />
        </Section>
        <Section title="Parameters of an instrument">
          <InstrumentValues />
        </Section>
        <Section title="Modulation and inspector">
          <ModMatrix />
          <Inspector />
        </Section>
        <Section title="Empty">
          <EmptyTab />
        </Section>
      </main>
      <HoverTooltipLayer isEnabled />
    </AgentThemeProvider>
  );
}

// The page has to contain an element with the id "root", since `createRoot` throws on null. This
// runs on import, so importing Section from here mounts the gallery as well.
createRoot(document.getElementById("root")!).render(<Gallery />);
