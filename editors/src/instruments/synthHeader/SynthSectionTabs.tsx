/*
 * Lets the user switch between the two sections of the synth panel. The parent holds the chosen
 * section: a click just calls onSectionChange, and the tab moves when section changes. The mark
 * beside "Modulation" can be seen from either tab.
 */
import { Tabs } from "@corvane/page/ui";

export type SynthSection = "voice" | "modulation";

export interface SynthSectionTabsProps {
  readonly section: SynthSection;
  readonly onSectionChange: (section: SynthSection) => void;
  /** Something is modulated. */
  readonly hasModulation: boolean;
}

export function SynthSectionTabs({ section, onSectionChange, hasModulation }: SynthSectionTabsProps) {
  const modulation = (
    <>
      Modulation
      {hasModulation && <i className="modulation-mark" />}
    </>
  );
  return (
    <Tabs
      label="Synth panel sections"
      value={section}
      options={[
        { value: "voice", label: "Voice" },
        { value: "modulation", label: modulation },
      ]}
      onChange={onSectionChange}
    />
  );
}
