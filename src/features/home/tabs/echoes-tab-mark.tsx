import { EchoesMark } from "#features/zidure/elements/posts/echoes-mark.tsx";

/** The emblem of Zidure as the icon of its tab. It is larger than its place, to look as heavy as those beside it. */
export function EchoesTabMark() {
  return (
    <span style={{ display: "grid", margin: -4 }} aria-hidden="true">
      <EchoesMark size={32} />
    </span>
  );
}
