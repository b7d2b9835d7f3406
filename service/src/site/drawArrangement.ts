/**
 * Draws a still picture of an arrangement as SVG text, from the fixed tracks below. Each clip is
 * placed by the bar it starts in, counted from 0, and shows its track's steps as notes. The colour
 * of the bar lines comes from the style of the page around it.
 */
const TRACKS = [
  { name: "Bass", color: "#5b82c0", clips: { 0: "Verse bass", 4: "Verse answer" }, steps: [4, 1, 2, 0, 3, 5, 1, 2] },
  {
    name: "Keys",
    color: "#c08055",
    clips: { 0: "Verse chords", 4: "Verse chords 2" },
    steps: [3, 0, 5, 2, 4, 1, 3, 0],
  },
  { name: "Strings", color: "#9a78c0", clips: { 4: "Pad" }, steps: [1, 1, 3, 3, 2, 2, 0, 0] },
];
/**
 * Has to equal a clip's title to the letter, or no clip gets the outline.
 */
const CHOSEN = "Verse chords 2";

/**
 * These sizes give the view box: 112 + 8 * 66 = 640 wide and 28 + 3 * 56 = 196 high. Another track
 * or bar needs a larger one.
 */
const [HEADER, RULER, ROW, BAR] = [112, 28, 56, 66];

/** Three tracks of eight bars, for a page that loads no pictures. */
export function drawArrangement(): string {
  const bars = Array.from({ length: 8 }, (_, bar) => {
    const x = HEADER + bar * BAR;
    return `<path d="M${x + 0.5} 0V196" stroke="var(--stroke)"/><text x="${x + 5}" y="18" font-size="10">${bar + 1}</text>`;
  });
  const tracks = TRACKS.map(({ name, color, clips, steps }, index) => {
    const y = RULER + index * ROW;
    const drawn = Object.entries(clips).map(([bar, title]) => {
      const notes = steps.map(
        (step, at) =>
          `<rect x="${6 + at * 32}" y="${22 + step * 4}" width="${step % 2 ? 26 : 18}" height="2" fill="${color}"/>`,
      );
      const outline = title === CHOSEN ? `stroke="${color}" stroke-width="2"` : "";
      // A clip at bar 4 starts at 112 + 4 * 66 = 376 and is 262 wide, which leaves a gap of 2
      // before the next.
      return `<g transform="translate(${HEADER + Number(bar) * BAR} ${y + 2})">
        <rect width="${4 * BAR - 2}" height="52" rx="4" fill="${color}" fill-opacity="0.2" ${outline}/>
        <rect width="${4 * BAR - 2}" height="18" rx="4" fill="${color}" fill-opacity="0.35"/>
        <text x="6" y="12.5" font-size="10">${title}</text>${notes.join("")}</g>`;
    });
    return `<rect x="12" y="${y + 14}" width="3" height="28" rx="1.5" fill="${color}"/>
      <text x="24" y="${y + 32}">${name}</text>${drawn.join("")}`;
  });
  return `<svg viewBox="0 0 640 196" font-size="12" role="img"
    aria-label="Three tracks with their clips; the clip that is being edited has an outline">
    ${bars.join("")}${tracks.join("")}</svg>`;
}
