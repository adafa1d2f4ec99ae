// The ways in which an attachment gets into a chat. They are loaded together, when the first one is taken.

export { attachCamera, sendCaptured } from "./captured.ts";
export { attachFileFromDevice, sendDropped } from "./device-files.ts";
export { attachFromDevice } from "./device-media.ts";
export { Gates } from "./gates.ts";
export { pasteMedia } from "./paste.ts";
