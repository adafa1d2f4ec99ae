/** What another device of the user asks for. */
interface Request {
  readonly device: string;
  readonly kind?: string;
}

/** A device may ask again and again. Its last request takes the place of those before, and the user is asked once. */
export function asksTheSame(one: Request | undefined, other: Request): boolean {
  return one?.device === other.device && one.kind === other.kind;
}
