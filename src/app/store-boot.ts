import { Family } from "./family.ts";

/** Opens the encrypted history and brings the chats back from it. */
export class StoreBoot extends Family {}
