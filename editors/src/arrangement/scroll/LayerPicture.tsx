import type { ReactNode } from "react";

/** Room for any song at any zoom, and for the edges of what lies at its beginning. */
const EXTENT = { x: -100, y: -100, width: 10_000_000, height: 10_000 };

/**
 * What is drawn on a layer that moves with the scroll. A picture that grows or shrinks with what is in it has the browser
 * put the layers of the whole page together anew: this one always has the same size.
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
