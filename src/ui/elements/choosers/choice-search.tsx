import { type ComponentProps, useRef } from "react";
import { pressLargeButton } from "../../reach.tsx";
import { VelmuraSearchField } from "../../text/search-field.tsx";
import { useTyping } from "../../text/use-typing.tsx";

interface ChoiceSearchProps
  extends Pick<ComponentProps<typeof VelmuraSearchField>, "hint" | "value" | "onChange"> {
  /** Ticks the first one that was found, if any. */
  pickFirst: (() => void) | undefined;
  /** What is ticked: another value after each change. */
  picked: unknown;
}

/**
 * The search above a list to choose from. Enter ticks what was found, and is ready for the next name. Without a name, it does
 * what the large button does. One that nobody has stays: else the next Enter would go on without them. Whoever has clicked on one
 * of those that were found has chosen, and Enter ticks nobody else.
 */
export function ChoiceSearch({ pickFirst, picked, ...search }: ChoiceSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  /** What was ticked when the name was written. */
  const before = useRef(picked);
  useTyping(field);

  function enter(text: string): void {
    if (!text.trim()) {
      if (field.current) pressLargeButton(field.current);
    } else if (pickFirst) {
      if (picked === before.current) pickFirst();
      search.onChange("");
    }
  }

  function write(text: string): void {
    before.current = picked;
    search.onChange(text);
  }

  return <VelmuraSearchField ref={field} {...search} onChange={write} onSubmit={enter} />;
}
