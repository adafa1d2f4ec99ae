export type CameraFlashChoice = "auto" | "on" | "off";

/** What the flash button shows for each, and where a tap leads. The camera begins with `auto`. */
export const flashChoices = {
  auto: { icon: "flashAuto", next: "on" },
  on: { icon: "flashOn", next: "off" },
  off: { icon: "flashOff", next: "auto" },
} as const satisfies Record<CameraFlashChoice, { icon: string; next: CameraFlashChoice }>;

/** Which of the camera's two shutters one is. */
export type CaptureKind = "photo" | "video";
