import { parseXml, XmlElement } from "@rgrove/parse-xml";

/** Every element of a server's reply that has this name, in their order, whatever its prefix. Nothing in what isn't XML. */
export function elementsOf(reply: string | XmlElement, name: string): XmlElement[] {
  const found: XmlElement[] = [];
  const waiting: unknown[] = [typeof reply === "string" ? rootOf(reply) : reply];
  while (waiting.length > 0) {
    const one = waiting.pop();
    if (!(one instanceof XmlElement)) continue;
    if (nameOf(one) === name) found.push(one);
    for (const child of one.children.toReversed()) waiting.push(child);
  }
  return found;
}

export function textIn(element: XmlElement, name: string): string | undefined {
  const child = element.children.find((one) => one instanceof XmlElement && nameOf(one) === name);
  return child instanceof XmlElement ? child.text : undefined;
}

/** Without the prefix, which each server chooses for itself. */
function nameOf({ name }: XmlElement): string {
  return name.replace(/^.*:/, "");
}

function rootOf(reply: string): XmlElement | null {
  try {
    return parseXml(reply).root;
  } catch {
    return null;
  }
}
