/** What a dialog asks, of which article. */
export const DialogTitle = (props: { kicker: string; title: string; detail?: string }) => (
  <>
    <span className="block text-xs font-medium text-muted-foreground">{props.kicker}</span>
    <span className="block break-words">{props.title}</span>
    {props.detail && <span className="block text-sm font-normal text-muted-foreground">{props.detail}</span>}
  </>
)
