/**
 * A name as searches compare it: in small letters and without accents, so that "jose" finds José. The vowel signs of Indian scripts aren't
 * accents, and stay.
 */
export function searchable(name: string): string {
  return name
    .toLowerCase()
    .normalize("NFD")
    .replace(/[\u0300-\u036f]/g, "")
    .normalize("NFC");
}
