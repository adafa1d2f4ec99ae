/** The patterns that may lie behind a chat. Stored by name. */
export const wallpapers = [
  "none",
  "dots",
  "grid",
  "waves",
  "diagonal",
  "hex",
  "rings",
  "leaves",
  "crosshatch",
  "confetti",
] as const;
export type Wallpaper = (typeof wallpapers)[number];
