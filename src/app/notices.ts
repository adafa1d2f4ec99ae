import { Family } from "./family.ts";

/** Tells of new messages outside the window, and takes taps and answers on them. */
export class MessageNotices extends Family {}
