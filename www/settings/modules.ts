interface Manifest {
  name?: string
  version?: string
}

const manifests = import.meta.glob<Manifest>('../../packages/*/package.json', {
  eager: true,
  import: 'default',
})

/** The till's own modules, as they were when it was built. */
export const MODULE_VERSIONS = Object.values(manifests)
  .flatMap(({ name, version }) => (name && version ? [{ name, version }] : []))
  .sort((a, b) => a.name.localeCompare(b.name))
