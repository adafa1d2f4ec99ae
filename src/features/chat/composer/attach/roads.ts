// The ways in which an attachment gets into a chat. They are loaded together, when the first one is taken.

export { attachCamera, sendCaptured } from "./captured.ts";
export { sendDropped } from "./device-files.ts";
export { attach, attachFile } from "./from-data.ts";
export { Gates } from "./gates.ts";
export { pasteMedia } from "./paste.ts";
