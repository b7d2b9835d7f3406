/*
 * Draws the picture that stands over a slide of the tour. WelcomeTourArt looks up the component
 * for the given name and wraps it in an element that is hidden from screen readers. The chat field
 * is plain markup, while the arrangement and the piano roll are SVGs computed from the small
 * tables above them. Nothing here has state or reacts to input.
 */
import { trackStyle } from "@corvane/page/theme";
import { Icon } from "@corvane/page/ui";
import { BrandMark } from "../../signIn/BrandMark.tsx";

export type TourPicture = "welcome" | "describe" | "listen" | "edit";

/** A picture of 480 × 240, drawn from the studio's own parts. */
export function WelcomeTourArt({ picture }: { picture: TourPicture }) {
  const Picture = PICTURES[picture];
  return (
    <div className="tour-art" aria-hidden="true" data-picture={picture}>
      <Picture />
    </div>
  );
}

/**
 * Filled when the module loads. This works because the function declarations further down are
 * hoisted; as const arrow functions they couldn't be used here yet.
 */
const PICTURES = { welcome: BrandMark, describe: Composer, listen: Arrangement, edit: PianoRoll };

function Composer() {
  return (
    <div className="tour-composer">
      <p>
        An eight-bar groove with drums, bass, and soft chords at 110 BPM.
        <i />
      </p>
      <div>
        <Icon name="paperclip" />
        <span className="tour-send">
          <Icon name="arrow-up" />
        </span>
      </div>
    </div>
  );
}

/** Start and length of each clip, in bars. */
const LANES = [
  {
    color: 5,
    clips: [
      [0, 2],
      [2, 2],
      [4, 4],
    ],
  },
  {
    color: 2,
    clips: [
      [0, 2],
      [2, 4],
      [6, 2],
    ],
  },
  {
    color: 6,
    clips: [
      [2, 2],
      [4, 4],
    ],
  },
] as const;
/**
 * Indexes into LANES and its clips, both from 0: the clip [2, 4] of the second lane.
 */
const CHOSEN = { lane: 1, clip: 1 };
/**
 * Width of a bar in units of the viewBox; eight bars fill its 480. The clip [2, 4] starts at 2 ×
 * 60 + 1 = 121 and is 4 × 60 − 2 = 238 wide, so it ends at 359, two units before the next one at
 * 361.
 */
const BAR = 60;
/** Beat and height of the notes that every clip repeats in each bar. */
const FIGURE = [
  [0, 26],
  [10, 14],
  [20, 20],
  [32, 8],
  [42, 17],
] as const;

/**
 * The lanes begin at 40, 106 and 172 and are 60 high, so the last ends at 232 of 240. Notes lie
 * between 28 and 49 within a clip, below its title of 14. The frame of the chosen clip comes last
 * in its group, since SVG paints later elements over earlier ones. Color and start serve as keys,
 * so a color may occur once in LANES and a start once in a lane.
 */
function Arrangement() {
  return (
    <svg aria-hidden="true" viewBox="0 0 480 240">
      {LANES.map(({ color, clips }, lane) => (
        <g key={color} style={trackStyle(color)} transform={`translate(0 ${40 + lane * 66})`}>
          {clips.map(([start, length], index) => (
            <g key={start} transform={`translate(${start * BAR + 1} 0)`}>
              <rect className="tour-clip" width={length * BAR - 2} height="60" rx="4" />
              <path className="tour-clip-title" d={`M0 14V4a4 4 0 0 1 4-4H${length * BAR - 6}a4 4 0 0 1 4 4V14Z`} />
              {Array.from({ length }, (_, bar) =>
                FIGURE.map(([x, y]) => (
                  <rect
                    key={`${bar} ${x}`}
                    className="tour-note"
                    x={bar * BAR + x + 4}
                    y={y + 20}
                    width="8"
                    height="3"
                  />
                )),
              )}
              {lane === CHOSEN.lane && index === CHOSEN.clip && (
                <rect className="tour-chosen" width={length * BAR - 2} height="60" rx="4" />
              )}
            </g>
          ))}
        </g>
      ))}
      <path className="tour-playhead" d="M210.5 0V240" />
    </svg>
  );
}

/**
 * Twelve rows fill the height of 240; row 0 is at the top.
 */
const ROW = 20;
const BLACK_ROWS = [1, 3, 6, 8, 10];
/** Start, row and length. */
const NOTES = [
  [50, 8, 70],
  [130, 6, 50],
  [190, 4, 90],
  [290, 5, 50],
  [350, 3, 80],
  [50, 10, 130],
  [190, 9, 150],
] as const;
/**
 * The note [190, 4, 90], which covers 190 to 280 across and 82 to 98 down. The tip of the pointer,
 * drawn at 232, 92, lies on it, so the two have to be moved together.
 */
const CHOSEN_NOTE = 2;

/**
 * Uses the track color of the lane whose clip is chosen in the arrangement. A note is 16 high and
 * leaves 2 units free above and below it in its row.
 */
function PianoRoll() {
  return (
    <svg aria-hidden="true" viewBox="0 0 480 240" style={trackStyle(2)}>
      {BLACK_ROWS.map((row) => (
        <rect key={row} className="tour-black-row" y={row * ROW} width="480" height={ROW} />
      ))}
      {[120, 240, 360].map((x) => (
        <path key={x} className="tour-grid" d={`M${x + 0.5} 0V240`} />
      ))}
      {NOTES.map(([x, row, width], index) => (
        <rect
          key={`${x} ${row}`}
          className={index === CHOSEN_NOTE ? "tour-full-note tour-chosen" : "tour-full-note"}
          x={x}
          y={row * ROW + 2}
          width={width}
          height={ROW - 4}
          rx="2"
        />
      ))}
      <path className="tour-pointer" d="M232 92v17l4.5-4 3 6.500 2.600-1.200-3-6.300h6z" />
    </svg>
  );
}
