/** The ticket of a shop that has no template of its own. */
export const defaultTemplate = `%logo%
<c><b>%name%</b></c>
<c>%address% %nbr%</c>
<c>%postal_code% %city%</c>
<c>Tel : %tel%</c>
<c>VAT : %vat%</c>
<feed/>
<two left="C-%cashier_nb% P-%pos_number% T-%ticket_number%" right="%DD/MM/YYYY% %HH:MM%"/>
%*-separator%
%basket_section%
<two left="<b>TOTAL</b>" right="<b>%total%</b>"/>
%*-separator%
%if_card_member_present%
<c>%client_lbl% : %client_name%</c>
<c>%points_lbl% : %nb_fid_client_before% -> %nb_fid_client_after%</c>
%*-separator%
%end_card_member_present%
<c>%name%</c>
%*-separator%
%payement_information%
%fiscal_information%
<c>%date_time_of_payement%</c>
%*-separator%
%if_qr%
<qr data="%qr_url%"/>
<c>%qr_hint%</c>
%end_qr%
<c><i>%thanks%</i></c>
<feed/><feed/>
<cut/>`
