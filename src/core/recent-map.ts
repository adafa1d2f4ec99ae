/** Keeps only so many entries: the oldest gives way. What is set anew counts as new. */
export class RecentMap<Value> extends Map<string, Value> {
  constructor(private readonly most: number) {
    super();
  }

  override set(key: string, value: Value): this {
    this.delete(key);
    super.set(key, value);
    if (this.size <= this.most) return this;
    const [oldest] = this.keys();
    this.delete(oldest as string);
    return this;
  }
}
