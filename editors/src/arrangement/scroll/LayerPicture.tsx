import type { ReactNode } from "react";

/**
 * In pixels: large enough for any song at any zoom, and begun left of 0 for the outlines of clips at the song's start.
 */
const EXTENT = { x: -100, y: -100, width: 10_000_000, height: 10_000 };

/**
 * What is drawn on a layer that moves with the scroll. A picture that grows or shrinks with what is in it has the
 * browser put the layers of the whole page together anew: this one always has the same size.
 */
export function LayerPicture({
  className = "",
  children,
}: {
  readonly className?: string;
  readonly children: ReactNode;
}) {
  return (
    <svg className={`layer-picture ${className}`} aria-hidden="true">
      <rect {...EXTENT} fill="transparent" />
      {children}
    </svg>
  );
}
