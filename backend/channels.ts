/** Every family of channels, for the interface's types. The start sequence registers them. */
export type Channels = Record<never, never>
