import { Family } from "../app/family.ts";

/** The chats: their order, their settings and what is loaded of them. */
export class Conversations extends Family {}
