/** Why a program can't do what it was started for: said as it is, in place of a trace. */
export class Unable extends Error {}
