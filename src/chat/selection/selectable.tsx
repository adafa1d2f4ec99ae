import type { ReactNode } from "react";
import type { DisplayRow } from "../../records/media-album.ts";

/** A row that can be picked. */
export function Selectable({ row, children }: { row: DisplayRow; children: ReactNode }) {
  return <div data-testid={`select-row-${row.message.id}`}>{children}</div>;
}
