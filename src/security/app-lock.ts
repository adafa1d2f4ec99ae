import { Family } from "../app/family.ts";

/** Keeps the chats behind a PIN while the user is away. */
export class AppLock extends Family {}
