// The ways in which an attachment gets into a chat. They are loaded together, when the first one is taken.

export { attachContact } from "#features/cards/contact/attach-contact.tsx";
export { attachLocation } from "#features/cards/location/attach-location.tsx";
export { attachPay } from "#features/cards/pay/attach-pay.tsx";
export { attachPoll } from "#features/cards/poll/attach-poll.tsx";
export { attachSticker } from "#features/faces/tray/attach-sticker.ts";
export { attachCamera, sendCaptured } from "./captured.ts";
export { sendDropped } from "./device-media.ts";
export { attach, attachFile } from "./from-data.ts";
export { Gates } from "./gates.ts";
export { attachGif } from "./gif.ts";
export { pasteMedia } from "./paste.ts";
