// The tempo as it stands in the window's bar. What an undo does to it meanwhile is an event here.
import "../../../chrome.css";
import { mountTestPage } from "@corvane/page/testing/mount";
import { useEffect, useState } from "react";
import { TempoField } from "../../TempoField.tsx";

function Song() {
  const [tempo, setTempo] = useState(120);
  useEffect(() => {
    const follow = (event: Event) => setTempo((event as CustomEvent<number>).detail);
    window.addEventListener("tempo", follow);
    return () => window.removeEventListener("tempo", follow);
  }, []);
  return (
    <>
      <TempoField projectId="song" tempo={tempo} />
      <output>{tempo}</output>
    </>
  );
}

mountTestPage({ slices: [], view: <Song /> });
