import "./clipsPicture.css";
import { getActiveTimeSignature, useAppViewSelector } from "@corvane/page/project/read";
import type { ThemeBase } from "@corvane/page/theme";
import type { ClipRecord } from "@corvane/project-ops";
import { memo } from "react";
import { isAudioContentClip } from "../../pianoRoll/model/selection/clipThumbnailNotes.ts";
import { useAppliedThemeId } from "../../timeline/colors/useThemeColors.ts";
import { CLIP_TITLE_HEIGHT, LOWEST_BODY, NARROWEST_LABEL, useNoteColor } from "./ClipBody.tsx";
import { clipAppearance } from "./clipAppearance.ts";
import { type ClipBox, clipBox, clipContentPaths, clipLabel, isDrawnAlike } from "./clipPicture.ts";
import { fitText, textBaseline, textWidth } from "./fitText.ts";

interface ClipsPictureProps {
  readonly clips: readonly ClipRecord[];
  /** Draws only the clips' boxes, without names and content, as during a zoom. */
  readonly isRough: boolean;
  readonly pixelsPerBeat: number;
  readonly clipLaneHeight: number;
  readonly colorIndex: number;
  readonly base: ThemeBase;
  readonly tempoBpm: number;
  /** Of the clips' names, as `readClipFont` has it. */
  readonly font: string;
}

const [RADIUS, TITLE_PADDING, LINE_HEIGHT] = [4, 5, 17];

/**
 * Some of a lane's clips, drawn as paths. As elements with `overflow: hidden`, the browser would composite each of them
 * by itself in every frame in which anything changes.
 */
export const ClipsPicture = memo(function ClipsPicture(props: ClipsPictureProps) {
  const { clips, isRough, pixelsPerBeat, clipLaneHeight, colorIndex, base, tempoBpm, font } = props;
  const themeId = useAppliedThemeId();
  const timeSignature = useAppViewSelector(getActiveTimeSignature);
  const look = clipAppearance({ colorIndex, active: false, base });
  const noteColor = useNoteColor(look.noteFillColor);
  const boxes = clips.map((clip) => ({ clip, ...clipBox(clip, pixelsPerBeat) }));
  const content = { clipLaneHeight, timeSignature, tempoBpm };
  const height = clipLaneHeight - 2;
  const stripHeight = Math.min(CLIP_TITLE_HEIGHT, height - 2);
  const hasBodies = !isRough && height - CLIP_TITLE_HEIGHT >= LOWEST_BODY;
  const names = (isRough ? [] : boxes).flatMap(({ clip: { name }, x, width }) => {
    const text = fitText(name, width - 2 - 2 * TITLE_PADDING, font);
    return text ? { x: x + 1 + TITLE_PADDING, text } : [];
  });
  const inLine = textBaseline(font, LINE_HEIGHT);
  const baseline = 2 + inLine;
  const labels = (hasBodies ? boxes : []).flatMap(({ clip, x, width }) => {
    const label = width >= NARROWEST_LABEL && clipLabel(clip, content);
    return label ? { middle: x + width / 2, label } : [];
  });
  const labelBaseline = 1 + CLIP_TITLE_HEIGHT + Math.floor((height - CLIP_TITLE_HEIGHT - LINE_HEIGHT) / 2) + inLine;
  // On the bright strip the names would be hard to read.
  const plates = themeId === "high-contrast-dark" && names.map((name) => platePath(name, font)).join("");
  return (
    <g style={{ color: look.textColor }}>
      <path fill={look.backgroundColor} d={boxes.map((box) => boxPath(box, height, 0)).join("")} />
      <path fill={look.midTintColor} d={boxes.map((box) => stripPath(box, stripHeight)).join("")} />
      <path className="clip-borders" d={boxes.map((box) => boxPath(box, height, 0.5)).join("")} />
      {hasBodies && (
        <g style={{ fill: noteColor }}>
          {clipContentPaths(clips, { pixelsPerBeat, ...content }).map(([opacity, path]) => (
            <path key={opacity} fillOpacity={opacity} d={path} />
          ))}
        </g>
      )}
      {plates && <path fill={look.backgroundColor} d={plates} />}
      {names.map(({ x, text }, place) => (
        <text key={`name ${place}`} className="clip-name" x={x} y={baseline}>
          {text}
        </text>
      ))}
      {labels.map(({ middle, label }, place) => (
        <text key={`label ${place}`} className="clip-label" x={middle} y={labelBaseline}>
          {label}
        </text>
      ))}
    </g>
  );
}, isSamePicture);

/** The font of the clips' names. Read once for all lanes, since reading it forces the browser to recalculate styles. */
export const readClipFont = (element: Element): string => {
  const style = getComputedStyle(element);
  return `${style.getPropertyValue("--ravo-font-size-util").trim() || "10px"} ${style.fontFamily}`;
};

/** The corner radius, reduced for narrow boxes as the browser does it. */
const cornerOf = (width: number): number => Math.min(RADIUS, width / 2);

function boxPath({ x, width }: ClipBox, height: number, inset: number): string {
  const outer = cornerOf(width);
  const radius = outer - inset;
  const [across, down] = [width - 2 * outer, height - 2 * outer];
  const corner = (toX: number, toY: number) => `a${radius} ${radius} 0 0 1 ${toX * radius} ${toY * radius}`;
  return `M${x + outer} ${1 + inset}h${across}${corner(1, 1)}v${down}${corner(-1, 1)}h${-across}${corner(-1, -1)}v${-down}${corner(1, -1)}z`;
}

/** The strip with the clip's name, inside its border. */
function stripPath({ x, width }: ClipBox, height: number): string {
  const radius = Math.max(0, cornerOf(width) - 1);
  const arc = `a${radius} ${radius} 0 0 1 ${radius}`;
  return `M${x + 1} ${2 + height}v${radius - height}${arc} ${-radius}h${width - 2 - 2 * radius}${arc} ${radius}v${height - radius}z`;
}

/** Behind a name, with one corner rounded. */
function platePath({ x, text }: { readonly x: number; readonly text: string }, font: string): string {
  const width = TITLE_PADDING + textWidth(text, font) + TITLE_PADDING + 1;
  return `M${x - TITLE_PADDING} 2h${width}v${CLIP_TITLE_HEIGHT - 3}a3 3 0 0 1 -3 3h${3 - width}z`;
}

function isSamePicture({ clips: one, ...before }: ClipsPictureProps, { clips: other, ...after }: ClipsPictureProps) {
  // Notes lie in beats: only sounds look different at another tempo.
  const isAlike = (name: keyof typeof before) =>
    before[name] === after[name] || (name === "tempoBpm" && !other.some(isAudioContentClip));
  return (
    one.length === other.length &&
    one.every((clip, index) => isDrawnAlike(clip, other[index]!)) &&
    (Object.keys(before) as (keyof typeof before)[]).every(isAlike)
  );
}
