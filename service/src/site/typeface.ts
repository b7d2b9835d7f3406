const face = (weight: number, names: string) =>
  `@font-face { font-family: Helvetica; font-weight: ${weight}; ascent-override: 90.5%; descent-override: 21.2%;
    line-gap-override: 0%; src: ${names}; }`;

/** The studio's own, for pages in the browser: where there is no Helvetica, a twin of the same widths. */
export const TYPEFACE = `
  ${face(400, `local("Helvetica"), local("Arial"), local("Liberation Sans"), local("Nimbus Sans Regular"), local("NimbusSans-Regular"), local("Arimo")`)}
  ${face(700, `local("Helvetica Bold"), local("Arial Bold"), local("Liberation Sans Bold"), local("Nimbus Sans Bold"), local("NimbusSans-Bold"), local("Arimo Bold")`)}`;
