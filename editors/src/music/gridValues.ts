interface GridValue {
  readonly label: string;
  /** In quarter notes; 0 is no grid. */
  readonly value: number;
  readonly icon: string;
}

export const GRID_VALUES = [
  { label: "1/1", value: 4, icon: "" },
  { label: "1/2", value: 2, icon: "" },
  { label: "1/4", value: 1, icon: "♩" },
  { label: "1/8", value: 0.5, icon: "♫" },
  { label: "1/16", value: 0.25, icon: "♬" },
  { label: "1/32", value: 0.125, icon: "♭" },
  { label: "Off", value: 0, icon: "⌐" },
] as const satisfies readonly GridValue[];

/** The row of a stored value. Triplets and other lengths have none. */
export const findGridValue = (value: number): GridValue | undefined =>
  GRID_VALUES.find((row) => Math.abs(row.value - value) <= 1e-6);

/** For a picker. An agent or another device may have set a length that the list doesn't have. */
export const gridOptions = (value: number): readonly Pick<GridValue, "label" | "value">[] =>
  findGridValue(value) ? GRID_VALUES : [...GRID_VALUES, { value, label: "Custom" }];
