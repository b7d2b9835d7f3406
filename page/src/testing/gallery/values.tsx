/*
 * Draws still samples of the value controls, for looking at rather than using: nothing here has a
 * handler or keeps state. Where a control stands is passed to the style sheets as custom
 * properties, `--at` for the position and, in some samples, `--from` and `--unity` besides. The
 * casts to `CSSProperties` are needed because React's type doesn't know such names.
 */
import type { CSSProperties } from "react";

/** The looks alone: what makes them controls is built on them. */
export function ValueLooks() {
  // Each row holds the state's class, caption, value, unit and custom properties; `as const` keeps
  // these positions apart for the type checker. State and caption together make the React key, so
  // "Attack" may come three times, but a new row needs a pair of its own. The "typing" row has no
  // position, and its range mark is left out below.
  const scrubs = [
    ["", "Attack", "12", " ms", { "--at": 0.3 }],
    ["dragging", "Attack", "34", " ms", { "--at": 0.5 }],
    ["typing", "Attack", "12", "", {}],
    ["automated", "Mix", "24", "%", { "--at": 0.24 }],
    ["", "Gain", "+4.5", " dB", { "--at": 0.72, "--from": 0.5 }],
  ] as const;
  return (
    <div className="stack">
      <div className="flow" style={{ gap: 4, margin: "0 -8px" }}>
        {scrubs.map(([state, caption, value, unit, range]) => (
          <div key={state + caption} className={`scrub ${state}`} style={{ width: 92, ...range } as CSSProperties}>
            <span className="caption">{caption}</span>
            <span className="value">
              {value}
              <span className="unit">{unit}</span>
            </span>
            {state !== "typing" && <i className="range" />}
          </div>
        ))}
      </div>
      <div className="well" style={{ width: "100%" }}>
        <div className="cells">
          {["A 8 ms", "D 620 ms", "S 48 %", "R 1.2 s"].map((cell) => {
            // Splits at each space, so "D 620 ms" gives "D", "620" and "ms". A fourth word would
            // be dropped.
            const [caption, value, unit] = cell.split(" ");
            return (
              <div key={cell}>
                <span className="caption">{caption}</span>
                <span>
                  {value}
                  <span className="unit"> {unit}</span>
                </span>
              </div>
            );
          })}
        </div>
      </div>
      <div className="flow">
        <span className="gauge" style={{ width: 60, "--at": 0.72 } as CSSProperties}>
          <span>
            −5.2<span className="unit"> dB</span>
          </span>
        </span>
        <span className="gauge" style={{ width: 36, "--at": 0.7, "--from": 0.5 } as CSSProperties}>
          <span>20R</span>
        </span>
        <span className="gauge" aria-disabled style={{ width: 60, "--at": 0.5 } as CSSProperties}>
          <span>−9.0</span>
        </span>
      </div>
    </div>
  );
}

/**
 * Each position is also its fader's key, so no two may be equal. The meter's level is a share of
 * its own height, but peak and hold are moved by fixed pixels: whoever changes the height of 150
 * has to change 51 and 39 too.
 */
export function Faders() {
  return (
    <div className="flow" style={{ gap: 24, height: 150, alignItems: "stretch" }}>
      {[0.78, 0.6].map((at) => (
        <div key={at} className="fader" style={{ "--at": at, "--unity": 0.85 } as CSSProperties}>
          <i className="cap" />
        </div>
      ))}
      <div className="meter">
        <i className="level" style={{ transform: "scaleY(0.58)" }} />
        <i className="peak" style={{ transform: "translateY(51px)" }} />
        <i className="hold" style={{ transform: "translateY(39px)" }} />
      </div>
    </div>
  );
}
