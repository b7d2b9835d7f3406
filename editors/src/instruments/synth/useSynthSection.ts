import { useEffect, useState } from "react";
import type { SynthSection } from "../synthHeader/SynthSectionTabs.tsx";

/** Of the panel that is in sight. */
let shownSection: SynthSection = "voice";

/** Which section is open. It stays when another track's synthesizer takes this one's place. */
export function useSynthSection() {
  const [section, setSection] = useState(shownSection);
  useEffect(() => {
    shownSection = section;
    return () => {
      shownSection = "voice";
    };
  }, [section]);
  return [section, setSection] as const;
}
