import { useApp } from "#ui/app-scope.tsx";
import { useInSight } from "#ui/reach.tsx";
import { useRead } from "#ui/use-read.ts";

interface Fetched<Found> {
  readonly name: string | undefined;
  readonly tries: number;
  /** Nothing where it couldn't be had. */
  readonly found: Found | undefined;
}

/**
 * Something of the public side, by its name there. It is fetched once it is `near` and nothing covers its view, and what couldn't be
 * had is asked for again when that is worth a try. What was scrolled far away is let go, or a long feed would keep all of its
 * pictures. Gives nothing before the first answer, and the one before until the next is there.
 */
export function usePublicRead<Found>(
  name: string | undefined,
  near: boolean,
  fetch: () => Promise<Found | undefined>,
): Fetched<Found> | undefined {
  const inSight = useInSight();
  const tries = useApp(({ zidure }) => zidure.pictures.tries);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the name says what is fetched
  const { value } = useRead<Fetched<Found>>(
    async (_, before) => {
      if (!near) return undefined;
      const isAnswered = before?.name === name && (before?.found !== undefined || before?.tries === tries);
      return !inSight || isAnswered ? before : { name, tries, found: await fetch() };
    },
    [name, near, inSight, tries],
  );
  return value;
}
