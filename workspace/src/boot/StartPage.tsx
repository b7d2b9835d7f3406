import { desktopBridge } from "@corvane/page/desktop";
import { useEffect, useState } from "react";
import "./startPage.css";

export function StartPage() {
  return (
    <main className="start-page">
      <h1>Corvane Studio</h1>
      <Line ask={describeVersion} />
      <Line ask={describeLocalProjects} />
    </main>
  );
}

/** Keeps its place until the answer is there. */
function Line({ ask }: { ask: () => Promise<string> }) {
  const [text, setText] = useState("");
  useEffect(() => void ask().then(setText), [ask]);
  return <p>{text}</p>;
}

async function describeVersion(): Promise<string> {
  const version = await desktopBridge()?.getAppVersion();
  return version ? `Version ${version}` : "";
}

async function describeLocalProjects(): Promise<string> {
  try {
    // The rules of all channels come with it: more than the first paint may wait for.
    const { countLocalProjects } = await import("./countLocalProjects.ts");
    const count = await countLocalProjects();
    return `${count} local ${count === 1 ? "project" : "projects"}`;
  } catch (error) {
    console.error("[startPage] The local projects could not be read:", error);
    return "The local projects could not be read.";
  }
}
