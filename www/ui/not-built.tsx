import { Construction } from 'lucide-react'

/** A page that has its place already. */
export const NotBuilt = ({ name }: { name: string }) => (
  <div className="flex h-full flex-col items-center justify-center gap-3 text-muted-foreground">
    <Construction className="size-10" />
    <p>not built: {name}</p>
  </div>
)
