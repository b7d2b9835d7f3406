// Tempo and meter as they stand in the window's bar. What an undo does to the tempo meanwhile is an event here, and so is
// the end of a change of meter, for which a large song takes seconds.
import "../../../chrome.css";
import { mountTestPage } from "@corvane/page/testing/mount";
import { useEffect, useState } from "react";
import { MeterField } from "../../MeterField.tsx";
import { TempoField } from "../../TempoField.tsx";

/** One change after the other, as the store takes them. */
const changes: (() => void)[] = [];
window.addEventListener("meter", () => changes.shift()?.());

function Song() {
  const [tempo, setTempo] = useState(120);
  const [meter, setMeter] = useState("4/4");
  useEffect(() => {
    const follow = (event: Event) => setTempo((event as CustomEvent<number>).detail);
    window.addEventListener("tempo", follow);
    return () => window.removeEventListener("tempo", follow);
  }, []);
  return (
    <>
      <TempoField projectId="song" tempo={tempo} />
      <output>{tempo}</output>
      <MeterField
        timeSignature={meter}
        isDisabled={false}
        change={async (next) => {
          await new Promise<void>((resolve) => changes.push(resolve));
          if (next !== "12/8") setMeter(next);
        }}
      />
    </>
  );
}

mountTestPage({ slices: [], view: <Song /> });
