import { Family } from "../app/family.ts";

/** Codes and links by which people find each other. */
export class Invites extends Family {}
